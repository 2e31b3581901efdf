import { networkInterfaces } from 'node:os';
import { unlessUnreadable } from '../rules/errors.ts';

const LOOPBACK = '127.0.0.1';

const VIRTUAL_ADAPTER =
  /^(vethernet|wsl|docker|br-|veth|vmnet|vboxnet|vmware|virtualbox|hyper-v|tailscale|utun|tun|tap|zt|zerotier|ham|lo)/i;
const PHYSICAL_ADAPTER = /^(en\d|eth|wlan|wlp|enp|eno|ens|wi-?fi|ethernet|wireless)/i;
const LINK_LOCAL = /^(169\.254\.|fe80:)/i;
const UNUSABLE_ADDRESS = /^(169\.254\.|127\.|0\.0\.0\.0$)/;

/**
 * How likely it is that the shop's other devices reach this machine at the address. Higher is better.
 * Exported for tests.
 */
export function rankLocalIPv4(adapter: string, address: string): number {
  return adapterScore(adapter) + addressScore(address);
}

function adapterScore(adapter: string): number {
  if (VIRTUAL_ADAPTER.test(adapter)) return -100;
  return PHYSICAL_ADAPTER.test(adapter) ? 50 : 0;
}

function addressScore(address: string): number {
  const [first, second = 0] = address.split('.').map(Number);
  const isContainerBridge = first === 172 && second === 17;
  const isOverlayVpn = first === 100 && second >= 64 && second <= 127;
  if (isContainerBridge || isOverlayVpn) return -100;
  if (first === 192 && second === 168) return 20;
  if (first === 10) return 15;
  return first === 172 && second >= 16 && second <= 31 ? 10 : 0;
}

/** This machine's IPv4 addresses, best first, read afresh because networks change. Loopback when none is known. */
export function getAllLocalIPs(adapters = listAdapters() ?? {}): string[] {
  const ranked = Object.entries(adapters)
    .flatMap(([adapter, entries = []]) =>
      entries
        .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !UNUSABLE_ADDRESS.test(address))
        .map(({ address }) => ({ address, score: rankLocalIPv4(adapter, address) })),
    )
    .sort((a, b) => b.score - a.score);
  return ranked.length > 0 ? ranked.map(({ address }) => address) : [LOOPBACK];
}

export function getLocalIP(): string {
  return getAllLocalIPs()[0] ?? LOOPBACK;
}

/**
 * Every address that leads here from elsewhere, IPv6 included, as a text that changes only when one of them does.
 * Undefined where they cannot be listed.
 */
export function describeNetwork(): string | undefined {
  const adapters = listAdapters();
  if (!adapters) return undefined;
  return Object.values(adapters)
    .flatMap((entries = []) => entries.filter(({ internal, address }) => !internal && !LINK_LOCAL.test(address)))
    .map(({ address }) => address)
    .sort()
    .join();
}

/** A system can refuse this to a service, as systemd does when its `RestrictAddressFamilies` lacks AF_NETLINK. */
function listAdapters() {
  return unlessUnreadable(networkInterfaces);
}
