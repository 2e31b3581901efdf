/** The owner's database tools. Each one that changes or copies data needs the Master PIN and has its own rate limit. */
import { dialog } from 'electron';
import { shutdownSignal } from '../../app/shutdown.ts';
import { createBackup } from '../../backup/files/create.ts';
import { INITIALIZE_CONFIRM_PHRASE, initializeDatabase } from '../../backup/reset/commands.ts';
import { restoreWithMasterPin, type SchemaVersions } from '../../backup/restore/commands.ts';
import { pickRestoreFile } from '../../backup/restore/file-selection.ts';
import { applySafeFixes, runHealthCheck } from '../../db/schema/health-check.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import { errorMessage } from '../../rules/errors.ts';
import { type Fields, fieldsOf, isList } from '../../rules/fields.ts';
import { authorizeMasterPin, isMasterPinAvailable, isMasterPinSet } from '../../shop/identity/master-pin.ts';
import { chooseWhereToSave, DATABASE_FILES } from '../file-dialogs.ts';
import { type Channel, failure, usingDatabase } from './channel.ts';

/**
 * `restore-backup` passes the PIN on to `restoreWithMasterPin` instead of going through
 * `withMasterPin`, and lends it `confirmDataOnly` for the question that needs a dialog.
 */
export const databaseChannels: readonly Channel[] = [
  ['pick-restore-file', pickRestoreFile],
  ['backup-database', ([pin]) => withMasterPin(pin, 'ipc:backup', backUp)],
  [
    'restore-backup',
    ([pin, backupPath]) => restoreWithMasterPin({ pin, backupPath, confirmDataOnly, signal: shutdownSignal }),
  ],
  ['db-health-check', () => usingDatabase(() => runHealthCheck())],
  ['db-apply-safe-fixes', ([pin, findingIds]) => withMasterPin(pin, 'ipc:apply-safe-fixes', () => fix(findingIds))],
  ['master-pin-status', () => ({ available: isMasterPinAvailable(), isSet: isMasterPinSet() })],
  ['db-initialize', ([request]) => initialize(fieldsOf(request))],
];

/**
 * Runs `work` only after the PIN is accepted; otherwise the reason comes back as a result. `work`
 * is a function so that no dialog opens and no data is touched before the check.
 */
function withMasterPin(pin: unknown, rateLimitKey: string, work: () => Promise<unknown>) {
  const check = authorizeMasterPin(pin, rateLimitKey);
  return check.ok ? work() : failure(check.error);
}

async function backUp() {
  log.info('[IPC] backup-database: Starting...');
  try {
    // The owner chooses the target before the backup starts, so cancelling leaves nothing to undo.
    const target = await chooseWhereToSave(`mirel-backup-${fileNameTime(new Date())}.db`, DATABASE_FILES);
    if (!target) return failure('Cancelled');
    // The page and the log are told the path that `createBackup` reports, not the one that was
    // asked for.
    const { path, schemaVersion } = await createBackup(target, shutdownSignal);
    log.info('[IPC] backup-database: Complete:', path);
    return { success: true, path, schemaVersion, message: `Backup saved (Schema v${schemaVersion})` };
  } catch (error) {
    // The log gets the whole error, the page only its message.
    log.error('[IPC] backup-database: Error:', error);
    return failure(errorMessage(error));
  }
}

/**
 * Asks before a restore that copies only the common fields. Button 1, Cancel, is both the default
 * and the answer when the dialog is dismissed, so pressing Enter or Escape does not start the
 * restore.
 */
async function confirmDataOnly({ backupVersion, currentVersion }: SchemaVersions): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    title: 'Schema Version Mismatch',
    message: `Backup was created with Schema v${backupVersion}`,
    detail: [
      `Current database uses Schema v${currentVersion}.`,
      'Restoring will import data only (common fields) to preserve new database structure.',
      'Do you want to continue?',
    ].join('\n\n'),
    buttons: ['Restore Anyway', 'Cancel'],
    defaultId: 1,
    cancelId: 1,
  });
  // The response is the index in `buttons`, so reordering them would change what counts as
  // consent.
  return response === 0;
}

/** Without `findingIds`, applies every safe fix. Any other value that is not a list applies none. */
function fix(findingIds: unknown) {
  // Entries that are not text are dropped: ['a', 7] becomes ['a']. A value such as 'a' becomes an
  // empty list, which must stay distinct from undefined, since undefined asks for every fix.
  const named = isList(findingIds) ? findingIds.filter((id) => typeof id === 'string') : [];
  return usingDatabase(
    () => applySafeFixes(findingIds === undefined || findingIds === null ? undefined : named),
    (error) => ({ applied: [], skipped: [], errors: [{ id: 'all', error }] }),
  );
}

/**
 * The PIN is checked before the phrase, so a wrong phrase is reported only to someone who gave the
 * right PIN, and the attempt has already passed through the rate limit.
 */
function initialize({ pin, confirmationPhrase }: Fields) {
  return withMasterPin(pin, 'ipc:initialize', async () => {
    // The comparison is strict: a difference in case or an extra space refuses the request.
    if (confirmationPhrase !== INITIALIZE_CONFIRM_PHRASE) return failure('Confirmation phrase does not match');
    try {
      // The `await` keeps a rejection inside this `try`. Without it, the error would skip the log
      // and reach the page as a rejected call.
      return await initializeDatabase(shutdownSignal);
    } catch (error) {
      log.error('[IPC] db-initialize: Error:', error);
      return failure(errorMessage(error));
    }
  });
}
