import type { EventEmitter } from 'node:events';
import { Bonjour } from 'bonjour-service';
import { host } from './host.ts';
import { getLocalIP } from './lan-addresses.ts';
import { log } from './log.ts';
import { getPorts } from './ports.ts';
import { withShutdownTimeout } from './shutdown-timeout.ts';

export const MDNS_HOST = 'pellic';
const LOCAL_NAME = `${MDNS_HOST}.local`;

let advertiser: Bonjour | undefined;
let published = false;

/** The address by name, for as long as the name is advertised. */
export function getMdnsUrl(port: number): string | null {
  return published ? `http://${LOCAL_NAME}:${port}` : null;
}

/** Announces the register on the shop's network. A failure only costs the name: the numeric addresses still work. */
export function startMdns(): void {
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
    bonjour.publish({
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

export async function stopMdns(): Promise<void> {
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
