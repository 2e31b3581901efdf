import { getAllLocalIPs, getLocalIP } from '../../platform/lan-addresses.ts';
import { getMdnsUrl } from '../../platform/mdns.ts';
import { getKdsPort, getServerAppPort, getServerPort } from '../../platform/ports.ts';
import { qrDataUrl } from '../../platform/qr-code.ts';
import { router } from '../http/router.ts';
import { requireKdsEnabled, requireServerAppEnabled } from '../http/switch-guards.ts';

export const posInfoRoutes = router([['GET', '/', () => describeAddresses(getServerPort())]]);

export const kdsInfoRoutes = router([['GET', '/', () => describeAddresses(getKdsPort())]], {
  guards: [requireKdsEnabled],
});

export const serverAppInfoRoutes = router([
  ['GET', '/', requireServerAppEnabled, () => describeAddresses(getServerAppPort())],
]);

/** Every address at which another device may reach the listener, best first, each with a code to scan. */
async function describeAddresses(port: number) {
  const urlOf = (ip: string) => `http://${ip}:${port}`;
  const ipUrl = urlOf(getLocalIP());
  const addresses = await Promise.all(
    getAllLocalIPs().map(async (ip) => ({ ip, url: urlOf(ip), qr_data: await qrDataUrl(urlOf(ip)).catch(() => null) })),
  );
  return {
    mdns_url: getMdnsUrl(port),
    ip_url: ipUrl,
    qr_url: ipUrl,
    qr_data_url: addresses.find(({ url }) => url === ipUrl)?.qr_data ?? null,
    ips_data: addresses,
  };
}
