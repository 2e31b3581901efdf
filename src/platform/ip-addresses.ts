import { BlockList, isIP, isIPv4 } from 'node:net';

type Subnet = readonly [network: string, prefixLength: number];

/** Loopback, the private ranges, and the shared address space that overlay VPNs use. */
const LOCAL_IPV4: readonly Subnet[] = [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['100.64.0.0', 10],
];

const RESERVED_IPV4: readonly Subnet[] = [
  ['0.0.0.0', 8],
  // Link-local, where cloud metadata services live.
  ['169.254.0.0', 16],
  ['192.0.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
];

/** The IPv6 forms that carry an IPv4 address in their last 32 bits: mapped, compatible and NAT64. */
const IPV4_CARRIERS = ['::ffff:', '::', '64:ff9b::'];

const localRanges = LOCAL_IPV4.map(([network, prefixLength]) => {
  const first = ipv4Number(network);
  return { first, last: first + 2 ** (32 - prefixLength) - 1 };
});

const outboundBlockList = new BlockList();
outboundBlockList.addSubnet('fe80::', 10, 'ipv6');
outboundBlockList.addSubnet('fc00::', 7, 'ipv6');
for (const [network, prefixLength] of [...LOCAL_IPV4, ...RESERVED_IPV4]) {
  outboundBlockList.addSubnet(network, prefixLength, 'ipv4');
  for (const carrier of IPV4_CARRIERS) outboundBlockList.addSubnet(carrier + network, 96 + prefixLength, 'ipv6');
}

/** One form for each address, so that an IPv4 client and its IPv4-mapped form share every counter. */
export function normalizeIpForRateLimit(address: string): string {
  return address.toLowerCase().replace(/^::ffff:/, '');
}

export function isLoopbackAddress(address: string | undefined): boolean {
  const plain = normalizeIpForRateLimit(address ?? '');
  return plain === '::1' || plain.startsWith('127.');
}

/** Whether the address lies on this machine or the shop's own network. Of IPv6, only loopback does. */
export function isAllowedPrivateIp(address: string): boolean {
  const plain = normalizeIpForRateLimit(address);
  if (!isIPv4(plain)) return address === '::1';
  const value = ipv4Number(plain);
  return localRanges.some(({ first, last }) => value >= first && value <= last);
}

/** Whether a fetch on someone's behalf must not go to this address. Also true for text that is not an IP address. */
export function isBlockedSsrfTarget(address: string): boolean {
  const withoutZone = address.replace(/%.*/, '');
  if (!isIP(address)) return true;
  return outboundBlockList.check(withoutZone, isIPv4(address) ? 'ipv4' : 'ipv6');
}

function ipv4Number(address: string): number {
  return address.split('.').reduce((value, octet) => value * 256 + Number(octet), 0);
}
