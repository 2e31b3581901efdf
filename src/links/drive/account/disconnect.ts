import { fieldsOf } from '../../../rules/fields.ts';
import { GOOGLE_DRIVE_PRIVATE_SETTING_KEYS } from '../../../rules/setting-keys.ts';
import { clearRestoreJobResult } from '../backups/job-record.ts';
import { readPendingUpload } from '../backups/pending-upload.ts';
import { removeStagingFile } from '../backups/staging.ts';
import { fail } from '../errors.ts';
import { googleEndpoints } from '../google/endpoints.ts';
import { boundedFetch } from '../google/transport.ts';
import { driveQueue } from '../queue.ts';
import { store, stored } from '../settings.ts';
import { deleteTokens, forgetTokenReadIssue, readTokenEnvelope, tokenReadIssue } from './token-store.ts';

const REVOCATION_TIMEOUT_MS = 8000;

/** The account's subject and its folders stay, so that the same owner finds their backups again. */
const KEPT_KEYS = [
  'google_drive_account_subject',
  'google_drive_destination_folder_id',
  'google_drive_destination_folder_name',
  'google_drive_folder_id',
  'google_drive_owned_destinations',
];

const CLEARED_KEYS = GOOGLE_DRIVE_PRIVATE_SETTING_KEYS.filter((key) => !KEPT_KEYS.includes(key));

/** Withdraws the grant at Google and only then forgets it here. Nothing on Drive is touched. */
export function disconnect(): Promise<void> {
  return driveQueue.queueOperation(revokeAndClear, { allowDuringStop: true });
}

async function revokeAndClear(signal: AbortSignal): Promise<void> {
  const wasRevoked = stored('google_drive_revoke_cleanup_pending') === 'true';
  const envelope = readTokenEnvelope();
  if (tokenReadIssue() && !wasRevoked) fail('reauth_required');
  forgetTokenReadIssue();

  const token = envelope?.refresh_token || envelope?.access_token;
  if (token && !wasRevoked && !(await revoke(token, signal))) {
    store({ google_drive_revoke_status: 'unconfirmed', google_drive_revoke_cleanup_pending: '' });
    return;
  }

  // From here on a crash leaves the link locked, and the next disconnect finishes without asking Google again.
  store({
    google_drive_revoke_status: 'unconfirmed',
    google_drive_revoke_cleanup_pending: 'true',
    google_drive_last_error_code: 'reauth_required',
  });
  const pending = readPendingUpload();
  if (pending) removeStagingFile(pending.local_path);
  deleteTokens();
  clearRestoreJobResult();
  store({ ...Object.fromEntries(CLEARED_KEYS.map((key) => [key, ''])), google_drive_revoke_status: 'confirmed' });
}

/** Whether the grant is gone for certain. One that Google no longer knows is gone too. */
async function revoke(token: string, signal: AbortSignal): Promise<boolean> {
  try {
    const response = await boundedFetch(signal, REVOCATION_TIMEOUT_MS)(`${googleEndpoints.get().oauth}/revoke`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({ token }),
    });
    return response.ok || (response.status === 400 && fieldsOf(await response.json()).error === 'invalid_token');
  } catch (error) {
    if (signal.aborted) throw error;
    return false;
  }
}
