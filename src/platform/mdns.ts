import type { EventEmitter } from 'node:events';
import { Bonjour } from 'bonjour-service';
import { host } from './host.ts';
import { describeNetwork, getLocalIP } from './lan-addresses.ts';
import { log } from './log.ts';
import { getPorts } from './ports.ts';
import { withShutdownTimeout } from './shutdown-timeout.ts';

export const MDNS_HOST = 'pellic';
const LOCAL_NAME = `${MDNS_HOST}.local`;
const NETWORK_CHECK_MS = 10_000;

/** Set from the start to the stop. */
let networkCheck: NodeJS.Timeout | undefined;
/** As it was when the advertiser was made, which never looks again. */
let advertisedNetwork: string | undefined;
let advertiser: Bonjour | undefined;
let published = false;

/** The address by name, for as long as the name is advertised. */
export function getMdnsUrl(port: number): string | null {
  return published ? `http://${LOCAL_NAME}:${port}` : null;
}

/** Announces the register on the shop's network. A failure only costs the name: the numeric addresses still work. */
export function startMdns(): void {
  networkCheck ??= setInterval(followNetwork, NETWORK_CHECK_MS).unref();
  advertise();
}

/** A new lease, or a network that comes up after the register, brings other addresses. */
async function followNetwork(): Promise<void> {
  if (describeNetwork() === advertisedNetwork) return;
  await withdraw().catch((error) => log.warn('[mDNS] Could not withdraw the old addresses:', error));
  if (networkCheck && !advertiser) advertise();
}

function advertise(): void {
  advertisedNetwork = describeNetwork();
  if (advertisedNetwork === undefined) {
    // The advertiser lists the addresses too, where nobody could catch its failure.
    log.warn(
      `[mDNS] The system does not tell this machine's addresses, so ${LOCAL_NAME} is not advertised. Under systemd, add AF_NETLINK to RestrictAddressFamilies`,
    );
    return;
  }
  try {
    const starting = new Bonjour({}, (error: unknown) => log.warn('[mDNS] Could not answer a query:', error));
    advertiser = starting;
    // The port is bound later, and only the advertiser's private socket reports the result.
    // biome-ignore lint/complexity/useLiteralKeys: TypeScript allows a private member only in brackets
    const socket: EventEmitter = starting['server'].mdns;
    socket.once('ready', () => advertiser === starting && publish(starting));
    socket.on('error', (error) => advertiser === starting && giveUp(error));
  } catch (error) {
    giveUp(error);
  }
}

function publish(bonjour: Bonjour): void {
  const { server, kds, serverApp } = getPorts();
  try {
    const service = bonjour.publish({
      name: 'Pellic',
      type: 'http',
      host: LOCAL_NAME,
      port: server,
      txt: {
        version: host().version,
        kds: '/kds',
        kds_port: String(kds),
        server_app: '/server-standalone',
        server_app_port: String(serverApp),
      },
    });
    // At its end the service would take back the addresses of that moment, instead of those that it has announced.
    const records = service.records();
    service.records = () => records;
    published = true;
    const ip = getLocalIP();
    log.info(`[mDNS] Advertising ${LOCAL_NAME}:${server} (IP fallback: http://${ip}:${server})`);
    log.info(`[mDNS] Kitchen display at http://${LOCAL_NAME}:${kds} (IP fallback: http://${ip}:${kds})`);
    log.info(`[mDNS] Server App at http://${LOCAL_NAME}:${serverApp} (IP fallback: http://${ip}:${serverApp})`);
  } catch (error) {
    giveUp(error);
  }
}

/** Does not unpublish the name: on a socket that is not bound, that call would never finish. */
function giveUp(error: unknown): void {
  log.warn('[mDNS] Could not start Bonjour:', error);
  takeAdvertiser()?.destroy();
}

function takeAdvertiser(): Bonjour | undefined {
  const taken = advertiser;
  advertiser = undefined;
  published = false;
  return taken;
}

export function stopMdns(): Promise<void> {
  clearInterval(networkCheck);
  networkCheck = undefined;
  return withdraw();
}

async function withdraw(): Promise<void> {
  const running = takeAdvertiser();
  if (!running) return;

  const failures: unknown[] = [];
  const withdrawn = new Promise<void>((resolve) => running.unpublishAll(() => resolve()));
  await withShutdownTimeout(withdrawn, 'Bonjour').catch((error) => failures.push(error));
  try {
    running.destroy();
  } catch (error) {
    failures.push(error);
  }
  if (failures.length > 1) throw new AggregateError(failures, 'Bonjour shutdown failed');
  if (failures.length > 0) throw failures[0];
}
