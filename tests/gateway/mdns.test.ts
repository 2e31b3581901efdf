import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getLocalIP } from '../../src/platform/lan-addresses.ts';
import { log } from '../../src/platform/log.ts';
import { getMdnsUrl, startMdns, stopMdns } from '../../src/platform/mdns.ts';
import { setBoundPort } from '../../src/platform/ports.ts';
import { holdTimers, until } from '../support/clock.ts';

// The real advertiser, kept on loopback: multicast would leave the machine.
const network = vi.hoisted(() => ({ ip: '127.0.0.1', interface: '127.0.0.1', multicast: false, port: 0 }));
/** The addresses that have been announced for the name, and with a minus those that have been taken back. */
const said = vi.hoisted((): string[] => []);
vi.mock('bonjour-service', async (original) => {
  const { Bonjour } = await original<typeof import('bonjour-service')>();
  return {
    Bonjour: class extends Bonjour {
      constructor(options: object, onError: () => void) {
        super({ ...options, ...network }, onError);
        // biome-ignore lint/complexity/useLiteralKeys: TypeScript allows a private member only in brackets
        const socket = this['server'].mdns;
        const { respond } = socket;
        socket.respond = (records: { type: string; ttl: number; data: string }[], ...rest: unknown[]) => {
          const addresses = records
            .filter(({ type }) => type === 'A')
            .map(({ ttl, data }) => (ttl ? data : `-${data}`));
          // An announcement is repeated from time to time.
          said.push(...addresses.filter((address) => !said.includes(address)));
          return respond(records, ...rest);
        };
      }
    },
  };
});
vi.mock('../../src/platform/host.ts', () => ({ host: () => ({ version: '9.9.9' }) }));

/** Takes a free port for the advertiser, as another program would. */
async function holdPort() {
  const holder = createSocket('udp4').bind(0, network.ip);
  await once(holder, 'listening');
  network.port = holder.address().port;
  return holder;
}

async function spyOnAdvertiser<Name extends 'publish' | 'unpublishAll' | 'destroy'>(name: Name) {
  const { Bonjour } = await vi.importActual<typeof import('bonjour-service')>('bonjour-service');
  const spy = vi.spyOn(Bonjour.prototype, name);
  onTestFinished(() => spy.mockRestore());
  return spy;
}

async function advertise(): Promise<void> {
  await once((await holdPort()).close(), 'close');
  startMdns();
  await vi.waitFor(() => expect(getMdnsUrl(3003)).toBe('http://pellic.local:3003'), 10_000);
}

it('advertises the ports that were bound until it is stopped', async () => {
  const [publish, destroy] = [await spyOnAdvertiser('publish'), await spyOnAdvertiser('destroy')];
  setBoundPort('server', 3002);
  setBoundPort('kds', 3003);
  setBoundPort('serverApp', 3004);
  await advertise();
  const txt = {
    version: '9.9.9',
    kds: '/kds',
    kds_port: '3003',
    server_app: '/server-standalone',
    server_app_port: '3004',
  };
  expect(publish).toHaveBeenCalledWith({ name: 'Pellic', type: 'http', host: 'pellic.local', port: 3002, txt });
  await Promise.all([stopMdns(), stopMdns()]);
  expect(getMdnsUrl(3003)).toBeNull();
  expect(destroy).toHaveBeenCalledOnce();
});

it('follows the addresses of the machine, and takes back the old ones', async () => {
  const adapters = vi.spyOn(os, 'networkInterfaces');
  onTestFinished(() => {
    adapters.mockRestore();
    syncBuiltinESMExports();
  });
  const connectTo = (...addresses: string[]) => {
    const entry = { family: 'IPv4', internal: false, mac: '02:00:00:00:00:01', netmask: '', cidr: null } as const;
    adapters.mockReturnValue({ eth0: addresses.map((address) => ({ ...entry, address })) });
    syncBuiltinESMExports();
  };
  const saidAfterCheck = async (count: number) => {
    vi.advanceTimersByTime(10_000);
    await until(() => vi.advanceTimersByTime(50) && said.length >= count);
    return said.splice(0);
  };

  holdTimers();
  connectTo();
  await advertise();
  said.length = 0;
  connectTo('192.168.1.20', '10.0.0.5');
  expect(await saidAfterCheck(2)).toEqual(['192.168.1.20', '10.0.0.5']);

  const destroy = await spyOnAdvertiser('destroy');
  connectTo('10.0.0.5', '192.168.1.20');
  vi.advanceTimersByTime(10_000);
  expect(destroy).not.toHaveBeenCalled();
  said.length = 0;
  connectTo('192.168.1.33');
  expect(await saidAfterCheck(3)).toEqual(['-192.168.1.20', '-10.0.0.5', '192.168.1.33']);
  await stopMdns();
  expect(said).toEqual(['-192.168.1.33']);
});

it('starts without the name where the system does not list the addresses', async () => {
  const adapters = vi.spyOn(os, 'networkInterfaces').mockImplementation(() => {
    throw new Error('uv_interface_addresses returned Unknown system error 97');
  });
  onTestFinished(() => {
    adapters.mockRestore();
    syncBuiltinESMExports();
  });
  syncBuiltinESMExports();
  const destroy = await spyOnAdvertiser('destroy');
  startMdns();
  await stopMdns();
  // The advertiser would fail on its own, where nobody could catch it.
  expect(destroy).not.toHaveBeenCalled();
  expect(getLocalIP()).toBe('127.0.0.1');
});

it('says so, offers no name and stops cleanly when another program holds the port', async () => {
  const holder = await holdPort();
  onTestFinished(() => void holder.close());
  const warn = vi.spyOn(log, 'warn');
  startMdns();
  await vi.waitFor(() => expect(warn).toHaveBeenCalled(), 10_000);
  expect(getMdnsUrl(3001)).toBeNull();
  await stopMdns();
  expect(warn.mock.calls).toEqual([
    ['[mDNS] Could not start Bonjour:', expect.objectContaining({ code: 'EADDRINUSE' })],
  ]);
});

it('lets go of the advertiser even when withdrawing fails', async () => {
  const [withdraw, destroy] = [await spyOnAdvertiser('unpublishAll'), await spyOnAdvertiser('destroy')];
  withdraw.mockImplementation(() => {
    throw new Error('no network');
  });
  await advertise();
  await expect(stopMdns()).rejects.toThrow('no network');
  expect(destroy).toHaveBeenCalledOnce();
});
