/** The one way in which the register speaks to the wallet-card service. */
import { randomUUID } from 'node:crypto';
import { log } from '../../platform/log.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { fetchOutside } from '../../platform/outbound-http.ts';
import { type Fields, fieldsOf, isRecord, parseJson, toText } from '../../rules/fields.ts';
import { Outage } from '../outage.ts';

const REQUEST_TIMEOUT_MS = 15_000;

const outage = new Outage();

export interface WalletCardConfig {
  url: string;
  key: string;
}

/** Its message is a short code, and its status that of the service's answer, or 0 when there was none. */
export class WalletCardError extends Error {
  constructor(
    code: string,
    readonly status = 0,
  ) {
    super(code);
    this.name = 'WalletCardError';
  }
}

/** Any failure as a code and a status. */
export function asWalletCardError(error: unknown): WalletCardError {
  return error instanceof WalletCardError ? error : new WalletCardError('error');
}

export function isKeyRefused(error: unknown): boolean {
  return [401, 403].includes(asWalletCardError(error).status);
}

/** The origin of the address. The key travels unencrypted only within this machine. */
export function normalizeServiceUrl(raw: unknown): string | null {
  const text = toText(raw ?? '').trim();
  if (!URL.canParse(text)) return null;
  const { protocol, hostname, origin } = new URL(text);
  const isLocal = hostname === 'localhost' || hostname === '127.0.0.1';
  return protocol === 'https:' || (protocol === 'http:' && isLocal) ? origin : null;
}

/** A POST when there is a body, else a GET. Fails only with a `WalletCardError`. */
export async function requestService(config: WalletCardConfig, path: string, body?: object): Promise<Fields> {
  if (isOfflineMode()) throw new WalletCardError('offline');
  const { status, text } = await exchange(config, path, body);
  const answer = parseJson(text);
  if (status >= 300) {
    const { code } = fieldsOf(fieldsOf(answer).error);
    throw new WalletCardError(status >= 400 && code && typeof code === 'string' ? code : `http_${status}`, status);
  }
  if (!isRecord(answer)) throw new WalletCardError('bad_response', status);
  return answer;
}

async function exchange({ url, key }: WalletCardConfig, path: string, body: object | undefined) {
  try {
    const response = await fetchOutside(url + path, {
      feature: 'Wallet card',
      timeoutMs: REQUEST_TIMEOUT_MS,
      method: body ? 'POST' : 'GET',
      redirect: 'manual',
      headers: {
        authorization: `Bearer ${key}`,
        'content-type': 'application/json',
        ...(body && { 'idempotency-key': `pellic-${randomUUID()}` }),
      },
      body: body && JSON.stringify(body),
    });
    const text = await response.text();
    if (outage.end()) log.info('[WalletCard] The service answers again');
    return { status: response.status, text };
  } catch (error) {
    // Only the kind of error: its message may quote a header, and with it the key.
    const kind = error instanceof Error ? error.name : 'error';
    log[outage.noteFailure(kind)]('[WalletCard] request failed:', kind);
    throw new WalletCardError(isOfflineMode() ? 'offline' : 'network');
  }
}
