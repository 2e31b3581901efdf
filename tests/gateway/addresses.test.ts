import type { NetworkInterfaceInfo } from 'node:os';
import { expect, it } from 'vitest';
import { resolveContainedPath } from '../../src/platform/contained-path.ts';
import { isAllowedPrivateIp, isBlockedSsrfTarget } from '../../src/platform/ip-addresses.ts';
import { getAllLocalIPs, rankLocalIPv4 } from '../../src/platform/lan-addresses.ts';

const words = (text: string) => text.trim().split(/\s+/);

it("knows the shop's own network", () => {
  const local = words('127.9.9.9 10.0.0.1 172.16.0.0 172.31.255.255 192.168.1.20 100.64.0.1 ::1 ::FFFF:10.0.0.1');
  const outside = words('172.15.0.1 172.32.0.1 100.128.0.1 169.254.1.1 0.0.0.0 fd00::1 [::1] 10.0.0.1.example unknown');
  expect([...local, ...outside].filter(isAllowedPrivateIp)).toEqual(local);
});

it('keeps fetches away from local and reserved addresses in every notation', () => {
  const blocked = words(`0.1.2.3 10.1.1.1 100.127.0.1 127.0.0.1 169.254.169.254 172.20.0.1 192.0.2.10 192.168.0.1
    198.19.0.1 224.0.0.1 240.0.0.1 255.255.255.255 :: ::1 FE80::1 fe80::1%eth0 febf::1 fc00::1 fdff::1 ::ffff:127.0.0.1
    ::ffff:7f00:1 0:0:0:0:0:ffff:7f00:1 ::10.0.0.1 64:ff9b::a00:1 example.com 1.2.3`);
  const allowed = words(
    '8.8.8.8 100.128.0.1 192.1.0.1 198.20.0.1 223.0.0.1 ::ffff:8.8.8.8 64:ff9b::808:808 2606:4700::1',
  );
  expect([...blocked, ...allowed].filter(isBlockedSsrfTarget)).toEqual(blocked);
});

it.each([
  [['a', '..', 'b'], '/srv/root/b'],
  [['/etc/passwd'], '/srv/root/etc/passwd'],
  [['.'], '/srv/root'],
  [['..', 'x'], null],
  [['..', 'root-sibling'], null],
  [['..hidden'], null],
])('resolves %j inside its folder or not at all', (segments, expected) => {
  expect(resolveContainedPath('/srv/root', ...segments)).toBe(expected);
});

it.each([
  ['en0', '192.168.1.20', 70],
  ['Wi-Fi', '10.0.0.5', 65],
  ['bridge0', '172.20.0.2', 10],
  ['vEthernet (WSL)', '172.22.96.1', -90],
  ['Local Area Connection', '203.0.113.4', -100],
  ['utun3', '100.96.0.7', -200],
  ['docker0', '172.17.0.1', -200],
])('scores %s at %s', (adapter, address, score) => {
  expect(rankLocalIPv4(adapter, address)).toBe(score);
});

it('lists the usable addresses best first, and equals in the order of the system', () => {
  const ipv4 = (...addresses: string[]): NetworkInterfaceInfo[] =>
    addresses.map((address) => ({ address, family: 'IPv4', internal: false, netmask: '', mac: '', cidr: null }));
  const adapters = {
    docker0: ipv4('172.17.0.1'),
    wlan0: ipv4('10.0.0.5'),
    eth1: ipv4('169.254.3.4', '192.168.1.7'),
    eth0: ipv4('192.168.0.9'),
  };
  expect(getAllLocalIPs(adapters)).toEqual(['192.168.1.7', '192.168.0.9', '10.0.0.5', '172.17.0.1']);
  expect(getAllLocalIPs({ eth0: ipv4('169.254.3.4', '0.0.0.0') })).toEqual(['127.0.0.1']);
});
