import { bindToDatabase } from '../../../db/maintenance/admission.ts';
import { settingOr } from '../../../db/settings/settings-store.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { readAnswerFields } from '../../../platform/outbound-http.ts';
import { toText } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import { resolveRemoteChannel } from '../channels.ts';
import { newDeviceKey } from '../device-key.ts';
import { postJson } from '../post-json.ts';
import { readDevice, remoteAccessEnabled, storeRemoteAccess, writeDevice } from './access.ts';
import type { EndReason } from './frames.ts';
import { activeSupportSessions, closeAllSupportSessions } from './sessions.ts';
import { supportRemote } from './tunnel.ts';

const PAIRING_CODE_LENGTH = 8;
const PAIRING_TIMEOUT_MS = 20_000;
const MAX_LABEL_LENGTH = 80;

const PAIRING_FAILURES = { bad_code: 400, unavailable: 409, network: 502, refused: 502 } as const;

export function supportRemoteStatus() {
  const channel = resolveRemoteChannel()?.kind ?? null;
  const device = readDevice();
  return {
    enabled: remoteAccessEnabled(),
    available: channel !== null,
    channel,
    connected: supportRemote.connected,
    paired: channel === 'hosted' || device !== null,
    needs_code: channel === 'desktop' && device === null,
    label: device?.label ?? null,
    last_error: supportRemote.lastError,
    offline_mode: isOfflineMode(),
    sessions: activeSupportSessions().map(({ staff, startedAt, expiresAt }) => ({
      staff,
      started_at: startedAt,
      expires_at: expiresAt,
    })),
  };
}

export function endAllSupportSessions(by: EndReason = 'cafe'): number {
  const ended = closeAllSupportSessions();
  for (const sid of ended) supportRemote.notifyEnded(sid, by);
  return ended.length;
}

export function switchRemoteAccess(enabled: unknown) {
  if (typeof enabled !== 'boolean') refuse(400, 'enabled must be a boolean');
  storeRemoteAccess(enabled);
  if (!enabled) endAllSupportSessions('disabled');
  supportRemote.restart();
  return supportRemoteStatus();
}

/** Uses the code that support gave the owner to register a key that the till generates. Pairing also grants access. */
export async function pairWithCode(typed: unknown) {
  const code = toText(typed ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '');
  if (code.length !== PAIRING_CODE_LENGTH) refuse(400, 'bad code', { code: 'bad_code' });
  const channel = resolveRemoteChannel();
  if (channel?.kind !== 'desktop') failPairing('unavailable');

  const inSameDatabase = bindToDatabase();
  const key = newDeviceKey();
  const offer = { code, device_id: key.id, device_secret: key.secret, name: settingOr('business_name', '') };
  const response = await postJson(`${channel.base}/api/support-remote/pair`, offer, {
    timeoutMs: PAIRING_TIMEOUT_MS,
  }).catch(() => failPairing('network'));
  const answer = await readAnswerFields(response);
  if (response.status === 400 || response.status === 404) failPairing('bad_code');
  if (response.status !== 200) failPairing('refused');

  return inSameDatabase(() => {
    writeDevice({ ...key, via: 'code', label: toText(answer.label ?? '').slice(0, MAX_LABEL_LENGTH) });
    return switchRemoteAccess(true);
  });
}

function failPairing(code: keyof typeof PAIRING_FAILURES): never {
  refuse(PAIRING_FAILURES[code], code, { code });
}
