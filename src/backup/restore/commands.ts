import { accessSync, constants } from 'node:fs';
import { getCurrentSchemaVersion } from '../../db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../db/maintenance/admission.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { authorizeMasterPin } from '../../shop/identity/master-pin.ts';
import { clearAuthenticationCaches, completeReplacement, withReplacementBoundary } from '../boundary/replacement.ts';
import { reportFailure, requireTypedPhrase } from '../failures.ts';
import { isManagedBackupFile } from '../files/catalogue.ts';
import { getSchemaVersionFromBackup } from '../files/stamp.ts';
import { clearRestoreFileSelection, consumeRestoreFileSelection, peekRestoreFileSelection } from './file-selection.ts';
import { restoreBackup } from './restore.ts';
import type { RestoreMode, RestoreResult } from './result.ts';

/** The two ways in which an owner orders a restore: signed in, with a picked file's token, or with the Master PIN. */

const RESTORE_CONFIRMATION = 'RESTORE BACKUP';
const NO_SELECTION = 'Choose a backup file in the restore dialog before confirming';
const FILE_GONE = 'Backup file no longer exists';
const UNSTAMPED =
  'Invalid backup file: missing schema version metadata. This backup may have been created with an older version of';

export interface SchemaVersions {
  readonly backupVersion: number;
  readonly currentVersion: number;
}

export interface PinRestoreRequest {
  readonly pin: unknown;
  /** A managed backup. Without one the host asks for a file, which may lie anywhere. */
  readonly backupPath?: unknown;
  /** Asked only when the versions differ: whether to go on and restore the data alone. */
  confirmDataOnly(versions: SchemaVersions): boolean | Promise<boolean>;
  readonly signal?: AbortSignal;
}

export type PinRestoreAnswer =
  | { success: false; error: string; message?: undefined }
  | (SchemaVersions & {
      success: boolean;
      mode: RestoreMode;
      tablesRestored: number;
      message: string;
      error?: string;
      cleanupPending: boolean;
    });

/** The token stays valid until the file has passed the first checks. Then it is used up, even if the restore fails. */
export async function restoreSelectedFile({ confirmation, selection_token }: Fields, signal?: AbortSignal) {
  requireTypedPhrase(confirmation, RESTORE_CONFIRMATION);
  const token = typeof selection_token === 'string' ? selection_token : '';
  const picked = peekRestoreFileSelection(token) ?? refuse(400, NO_SELECTION);
  const problem = whyUnreadable(picked);
  if (problem) refuse(problem === FILE_GONE ? 404 : 400, problem);
  const backupVersion = getSchemaVersionFromBackup(picked) ?? refuse(400, `${UNSTAMPED} Mirel.`);
  const path = consumeRestoreFileSelection(token) ?? refuse(400, NO_SELECTION);
  const versions = { backupVersion, currentVersion: getCurrentSchemaVersion() };

  const result = await withReplacementBoundary(() =>
    restoreAndComplete(path, versions, signal).catch((error) => {
      throw reportFailure('[DB Restore] Error:', error, 'Restore failed');
    }),
  );
  if (!result.success) refuse(422, result.error || 'Restore failed');
  const { mode, tablesRestored, cleanupPending } = result;
  return { success: true, mode, ...versions, tablesRestored, cleanupPending };
}

/** The restore of the desktop window and of the command line. Never throws. */
export async function restoreWithMasterPin(request: PinRestoreRequest): Promise<PinRestoreAnswer> {
  clearRestoreFileSelection();
  const check = authorizeMasterPin(request.pin, 'ipc:restore');
  if (!check.ok) return declined(check.error);
  try {
    return await chooseAndRestore(request);
  } catch (error) {
    log.error('[IPC] restore-backup: Error:', error);
    return declined(errorMessage(error));
  }
}

async function chooseAndRestore({ backupPath, confirmDataOnly, signal }: PinRestoreRequest): Promise<PinRestoreAnswer> {
  const path = backupPath || (await host().chooseRestoreFile());
  if (!path) return declined('Cancelled');
  if (typeof path !== 'string') return declined(FILE_GONE);
  const problem = whyUnreadable(path);
  if (problem) return declined(problem);
  if (backupPath && !isManagedBackupFile(path)) return declined('Restore source must be a Mirel-managed backup file');
  const backupVersion = getSchemaVersionFromBackup(path);
  if (backupVersion === null) return declined(`${UNSTAMPED} MirelDesktop.`);
  const versions = { backupVersion, currentVersion: getCurrentSchemaVersion() };
  if (backupVersion !== versions.currentVersion && !(await confirmDataOnly(versions))) return declined('Cancelled');

  const result = await withReplacementBoundary(() => restoreAndComplete(path, versions, signal));
  const { success, mode, tablesRestored } = result;
  const outcome = { success, mode, ...versions, tablesRestored };
  if (result.success) {
    const message =
      mode === 'direct'
        ? 'Database restored successfully'
        : `Restored ${tablesRestored} tables (data-only mode due to version mismatch)`;
    return { ...outcome, message, cleanupPending: result.cleanupPending };
  }
  clearAuthenticationCaches();
  return { ...outcome, message: `Restore failed: ${result.error}`, error: result.error, cleanupPending: false };
}

/** A backup that this user may not read must not pass for one that is gone or too old. */
function whyUnreadable(path: string): string | undefined {
  try {
    accessSync(path, constants.R_OK);
    return undefined;
  } catch (error) {
    const code = errorCode(error);
    if (isOneOf(['ENOENT', 'ENOTDIR'], code)) return FILE_GONE;
    return `Cannot read ${path} (${code}). Give this user the right to read the file and to open its folder`;
  }
}

async function restoreAndComplete(
  path: string,
  versions: SchemaVersions,
  signal?: AbortSignal,
): Promise<RestoreResult> {
  const direct = versions.backupVersion === versions.currentVersion;
  const result = await withDatabaseMaintenanceLock((lockSignal) => restoreBackup(path, direct, lockSignal), signal);
  if (!result.success) return result;
  return { ...result, cleanupPending: completeReplacement().cleanupPending || result.cleanupPending };
}

function declined(error: string): PinRestoreAnswer {
  return { success: false, error };
}
