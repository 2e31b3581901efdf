import { withTxn } from '../../../db/connection.ts';
import { getSettingValue, upsertSettings } from '../../../db/settings/settings-store.ts';
import { now } from '../../../db/timestamps.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { refuse } from '../../../rules/refusal.ts';
import { resolveSnapshotChannel } from '../channels.ts';
import { errorCodeFor } from './posting.ts';
import { supportSnapshotSender } from './sender.ts';
import { NO_FAILURE, readConsent, readState, SUPPORT_CONSENT_KEY, updateState } from './state.ts';

export function supportSnapshotStatus() {
  const channel = resolveSnapshotChannel()?.kind ?? null;
  const consent = readConsent();
  const { pending, last_sent_at, erase_pending, last_error, last_error_code } = readState();
  return {
    available: channel !== null,
    channel,
    consent,
    consent_at: getSettingValue('support_snapshot_consent_at'),
    last_sent_at,
    pending: consent === 'granted' && (pending || last_sent_at === null),
    erase_pending,
    last_error,
    last_error_code: last_error ? (last_error_code ?? errorCodeFor(last_error)) : null,
    offline_mode: isOfflineMode(),
  };
}

/** A grant sends a snapshot at once. A withdrawal asks for an erase, and a later grant then sends every close again. */
export function setSupportConsent(granted: unknown, userId: string) {
  if (typeof granted !== 'boolean') refuse(400, 'granted must be a boolean');
  const before = readState();
  const mayHaveSent = readConsent() === 'granted' || before.erase_pending || before.last_sent_at !== null;
  // One transaction with the file: an answer must never be stored without the erase that it calls for.
  withTxn(() => {
    upsertSettings({
      [SUPPORT_CONSENT_KEY]: granted ? 'granted' : 'declined',
      support_snapshot_consent_at: now(),
      support_snapshot_consent_by: userId,
    });
    updateState(() => ({
      ...NO_FAILURE,
      revision: before.revision + 1,
      pending: granted,
      reasons: granted ? ['consent'] : [],
      erase_pending: !granted && mayHaveSent,
      ...(!granted && { last_sent_at: null, closures_acked_through: 0 }),
    }));
  });
  supportSnapshotSender.kick();
  return supportSnapshotStatus();
}
