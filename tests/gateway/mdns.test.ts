import { beforeEach, expect, it, vi } from 'vitest';
import { getMdnsUrl, startMdns, stopMdns } from '../../src/platform/mdns.ts';
import { setBoundPort } from '../../src/platform/ports.ts';

// Multicast would leave the machine.
const advertiser = vi.hoisted(() => ({
  publish: vi.fn(),
  unpublishAll: vi.fn((done: () => void) => done()),
  destroy: vi.fn(),
}));
vi.mock('bonjour-service', () => ({
  Bonjour: class {
    constructor() {
      Object.assign(this, advertiser);
    }
  },
}));
vi.mock('../../src/platform/host.ts', () => ({ host: () => ({ version: '9.9.9' }) }));

beforeEach(() => void vi.clearAllMocks());

const fail = () => {
  throw new Error('no network');
};

it('advertises the ports that were bound until it is stopped', async () => {
  setBoundPort('server', 3002);
  setBoundPort('kds', 3003);
  setBoundPort('serverApp', 3004);
  startMdns();
  const txt = {
    version: '9.9.9',
    kds: '/kds',
    kds_port: '3003',
    server_app: '/server-standalone',
    server_app_port: '3004',
  };
  expect(advertiser.publish).toHaveBeenCalledWith({
    name: 'Pellic',
    type: 'http',
    host: 'pellic.local',
    port: 3002,
    txt,
  });
  expect(getMdnsUrl(3003)).toBe('http://pellic.local:3003');
  await Promise.all([stopMdns(), stopMdns()]);
  expect(getMdnsUrl(3003)).toBeNull();
  expect(advertiser.destroy).toHaveBeenCalledOnce();
});

it('offers no name when it cannot advertise, and lets go of the advertiser even when withdrawing fails', async () => {
  advertiser.publish.mockImplementationOnce(fail);
  advertiser.unpublishAll.mockImplementationOnce(fail);
  startMdns();
  expect(getMdnsUrl(3001)).toBeNull();
  await expect(stopMdns()).rejects.toThrow('no network');
  expect(advertiser.destroy).toHaveBeenCalledOnce();
});
