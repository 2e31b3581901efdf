import { envText } from '../../platform/environment.ts';
import { withoutTrailingSlashes } from '../../rules/allowed-urls.ts';

/** The edition cloud that a build is made for. While it is empty, the environment names one or there is none. */
const BUILT_IN_CLOUD_URL: string = '';

// Plain HTTP would carry the till's keys in the clear, so it is accepted for this machine alone.
const RELAY_URL = /^http:\/\/127\.0\.0\.1:\d+\//;
const LOOPBACK_BASE = /^http:\/\/127\.0\.0\.1:\d+$/;
const HTTPS_ORIGIN = /^https:\/\/[^\s/\\?#@]+$/;
const HTTPS_ORIGIN_AND_PATH = /^https:\/\/[^\s/\\?#@]+(\/[^\s?#]*)?$/;

/** An address on the relay that runs beside a hosted register, and the headers by which the relay knows that register. */
export interface HostedChannel {
  readonly kind: 'hosted';
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

export type SupportChannel = HostedChannel | { readonly kind: 'desktop'; readonly base: string };
export type SnapshotChannel = HostedChannel | { readonly kind: 'desktop'; readonly url: string };

/** The relay's own address, which is also where it takes tickets. */
export function resolveHostedRelay(): HostedChannel | null {
  const url = envText('PELLIC_SUPPORT_RELAY_URL') ?? '';
  const key = envText('PELLIC_SETUP_TOKEN');
  if (!key || !RELAY_URL.test(url) || !URL.canParse(url)) return null;
  return { kind: 'hosted', url, headers: { 'x-pellic-setup-token': key } };
}

export function resolveRemoteChannel(): SupportChannel | null {
  const relay = resolveHostedRelay();
  if (relay) return { ...relay, url: webSocketUrl('/internal/support-tunnel', relay.url) };
  const base = cloudBase(HTTPS_ORIGIN);
  return base === null ? null : { kind: 'desktop', base };
}

export function resolveSnapshotChannel(): SnapshotChannel | null {
  const relay = resolveHostedRelay();
  if (relay) return { ...relay, url: new URL('/internal/support-snapshot', relay.url).href };
  const base = cloudBase(HTTPS_ORIGIN_AND_PATH);
  return base === null ? null : { kind: 'desktop', url: `${base}/api/support-snapshot` };
}

export function webSocketUrl(path: string, base: string): string {
  return new URL(path, base).href.replace(/^http/, 'ws');
}

function cloudBase(httpsForm: RegExp): string | null {
  const base = withoutTrailingSlashes(BUILT_IN_CLOUD_URL || envText('PELLIC_CLOUD_URL') || '');
  return httpsForm.test(base) || LOOPBACK_BASE.test(base) ? base : null;
}
