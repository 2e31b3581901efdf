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
  const { server, kds, serverApp } = getPorts();
  try {
    advertiser = new Bonjour({}, (error: unknown) => log.warn('[mDNS] Could not answer a query:', error));
    advertiser.publish({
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
    log.warn('[mDNS] Could not start Bonjour:', error);
  }
}

export async function stopMdns(): Promise<void> {
  const running = advertiser;
  advertiser = undefined;
  published = false;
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
