import { withoutTrailingSlashes } from '../allowed-urls.ts';

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

export const RELAY_PATH = '/api/pos/relay';

const withSingleSlashes = (path: string) => path.replace(/\/{2,}/g, '/');

/** The address without query, fragment or trailing slash. Throws unless it is HTTPS, or HTTP on this machine. */
export function normalizeServerUrl(text: string): string {
  const url = new URL(text.trim());
  const isLocalHttp = url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname);
  if (url.protocol !== 'https:' && !isLocalHttp) throw new Error('Cloud server URL must use HTTPS');
  url.hash = '';
  url.search = '';
  return withoutTrailingSlashes(url.href);
}

/** The address of one call. A base that ends in "/api" does not get that segment twice. */
export function endpoint(serverUrl: string, path: string): URL {
  const url = new URL(serverUrl);
  const base = withoutTrailingSlashes(url.pathname);
  const [apiPath = '', ...query] = (path.startsWith('/api/') ? path : `/api/${path.replace(/^\/+/, '')}`).split('?');
  url.pathname = withSingleSlashes(base + (base.endsWith('/api') ? apiPath.slice('/api'.length) : apiPath));
  url.search = query.join('?');
  return url;
}

export function relayEndpoint(serverUrl: string): string {
  const { protocol, host, pathname } = new URL(serverUrl);
  return `${protocol === 'https:' ? 'wss' : 'ws'}://${host}${withSingleSlashes(pathname + RELAY_PATH)}`;
}

/** A host under ".invalid" can never exist, so callers skip even the DNS look-up. */
export function isPlaceholderHost(url: string | URL): boolean {
  return /\.invalid\.?$/.test(new URL(url).hostname);
}
