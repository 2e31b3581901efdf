import { createHmac, randomUUID } from 'node:crypto';
import { sha256Hex } from '../../platform/digest.ts';
import { endpoint } from '../../rules/cloud/addresses.ts';
import { trackedFetch } from './network.ts';
import { isCloudAccountAvailable, isDeletionUnresolved, loadSettings } from './settings.ts';
import { assertNoDeletionRunning, type CloudConfig, link } from './state.ts';
import { assertTrustedRecoveryServer } from './trusted-server.ts';

export interface SignedRequest {
  method?: 'GET' | 'POST' | 'PUT';
  body?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** For the deletion's own calls, which must get through when nothing else may. */
  allowDuringDeletion?: boolean;
  /** For password recovery: the server to ask. It and the configured one must both be trusted. */
  serverUrlOverride?: string;
}

/** The signature binds method, path, time, nonce and body to the API key. The service must refuse replays itself. */
export function buildSignedHeaders(
  { api_key, pos_hash }: CloudConfig,
  method: string,
  signedPath: string,
  body: string,
): Record<string, string> {
  const timestamp = new Date().toISOString();
  const nonce = randomUUID();
  const bodyHash = sha256Hex(body);
  const base = [method, signedPath, timestamp, nonce, bodyHash].join('\n');
  return {
    Authorization: `Bearer ${api_key}`,
    'X-Mirel-POS-Hash': pos_hash,
    'X-Mirel-Timestamp': timestamp,
    'X-Mirel-Nonce': nonce,
    'X-Mirel-Body-SHA256': bodyHash,
    'X-Mirel-Signature': `sha256=${createHmac('sha256', api_key).update(base).digest('hex')}`,
  };
}

/** One signed call to the admin service. Gives any answer; fails when the call may not be made or cannot be sent. */
export async function signedFetch(path: string, request: SignedRequest = {}): Promise<Response> {
  const { method = 'GET', body = '', signal, serverUrlOverride, allowDuringDeletion } = request;
  const config = permittedConfig(request);
  const url = endpoint(serverUrlOverride || config.server_url, path);
  const headers = {
    'Content-Type': 'application/json',
    ...buildSignedHeaders(config, method, url.pathname + url.search, body),
    ...request.headers,
  };
  const init = { method, headers, body: method === 'GET' ? undefined : body, signal };
  const response = await trackedFetch(url, init, allowDuringDeletion);
  // A reset gives the till a new identity, and the answer belongs to the old one.
  if (link.settings && link.settings.pos_hash !== config.pos_hash) throw new Error('The till was reset meanwhile');
  return response;
}

export function signedPost(path: string, body: unknown, request: SignedRequest = {}): Promise<Response> {
  return signedFetch(path, { method: 'POST', body: JSON.stringify(body), ...request });
}

function permittedConfig({ allowDuringDeletion, serverUrlOverride }: SignedRequest): CloudConfig {
  if (!allowDuringDeletion) {
    assertNoDeletionRunning();
    if (isDeletionUnresolved()) {
      throw new Error('Cloud deletion is unresolved; retry or cancel it before using cloud services');
    }
  }
  const overridden = serverUrlOverride !== undefined;
  const config = overridden ? (loadSettings(false) ?? link.settings) : (link.settings ?? loadSettings());
  if (!config?.api_key) throw new Error('Cloud POS is not registered');
  if (!allowDuringDeletion && !isCloudAccountAvailable()) {
    throw new Error('Cloud account services are unavailable while Cloud services are stopped');
  }
  if (overridden) {
    assertTrustedRecoveryServer(serverUrlOverride);
    assertTrustedRecoveryServer(config.server_url);
  }
  return config;
}
