import { readAnswerFields } from '../../../platform/outbound-http.ts';
import type { SnapshotChannel } from '../channels.ts';
import { deviceHeaders } from '../device-key.ts';
import { postJson } from '../post-json.ts';
import { ensureSnapshotKey, forgetSnapshotKey } from './state.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const MAX_DETAIL_LENGTH = 120;

export const NOT_BUILT = 'snapshot not built';

export type SnapshotRequest = { kind: 'snapshot'; snapshot: object } | { kind: 'erase' };

/** Throws unless the support side has taken it. A key that the cloud does not know is replaced for the next attempt. */
export async function postToSupport(
  channel: SnapshotChannel,
  body: SnapshotRequest,
  signal: AbortSignal,
): Promise<void> {
  const headers = channel.kind === 'hosted' ? channel.headers : deviceHeaders(ensureSnapshotKey());
  const response = await postJson(channel.url, body, { headers, timeoutMs: REQUEST_TIMEOUT_MS, signal });
  const { error } = await readAnswerFields(response);
  if (response.ok) return;
  if (channel.kind === 'desktop' && response.status === 401 && error === 'unknown device') forgetSnapshotKey();
  const detail = typeof error === 'string' && error ? `: ${error.slice(0, MAX_DETAIL_LENGTH)}` : '';
  throw new Error(`Pellic cloud answered ${response.status}${detail}`);
}

/** The kind of failure, from which the owner's screen chooses its message. */
export function errorCodeFor(message: string): 'network' | 'revoked' | 'too_large' | 'refused' | 'other' {
  const status = Number(/answered (\d{3})/.exec(message)?.[1]);
  if (Number.isNaN(status)) return message.includes(NOT_BUILT) ? 'other' : 'network';
  if (status === 403 && message.includes('revoked')) return 'revoked';
  if (status === 413) return 'too_large';
  return status >= 400 && status < 500 && status !== 429 ? 'refused' : 'other';
}
