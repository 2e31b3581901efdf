import { parseBackupPaginationQuery } from '../../../backup/files/pagination.ts';
import { connect } from '../../../links/drive/account/connect.ts';
import { disconnect } from '../../../links/drive/account/disconnect.ts';
import { getJob } from '../../../links/drive/backups/job-record.ts';
import {
  cancelJob,
  DRIVE_RESTORE_CONFIRMATION,
  startBackupJob,
  startRestoreJob,
} from '../../../links/drive/backups/jobs.ts';
import { listRemoteBackupsPage } from '../../../links/drive/backups/remote-backups.ts';
import { createDestination, listDestinations, setDestination } from '../../../links/drive/destinations.ts';
import { googleDriveErrorResponse } from '../../../links/drive/errors.ts';
import { acknowledgeWarning, updatePreferences } from '../../../links/drive/preferences.ts';
import { getStatus } from '../../../links/drive/status.ts';
import { errorCode, errorMessage } from '../../../rules/errors.ts';
import { Refusal, refuse } from '../../../rules/refusal.ts';
import { Answer } from '../../http/answer.ts';
import type { FailurePolicy } from '../../http/failures.ts';
import { requireMasterPin } from '../../http/master-pin-guard.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param } from '../../http/request.ts';
import { getHttpRequestSignal } from '../../http/request-tracking.ts';
import { router } from '../../http/router.ts';

const manage = requirePermission('google-drive.manage');

/** The screens get only a code: never Google's message, a path or a token. */
export const DRIVE_FAILURES: FailurePolicy = {
  translate(error) {
    if (error instanceof Refusal) return undefined;
    if (errorCode(error) === 'ERR_INVALID_BACKUP_PAGINATION') return new Refusal(400, errorMessage(error));
    return googleDriveErrorResponse(error);
  },
};

/**
 * For a handler that waits in Drive's queue, perhaps behind an upload or a sign-in. If it counted as using the
 * database, a backup or restore would wait for it, and so would every till. The replacement boundary protects it
 * instead.
 */
export function queued<T>(handler: (req: ApiRequest) => T) {
  return (req: ApiRequest) => {
    req.leaveDatabaseAdmission?.();
    return handler(req);
  };
}

export const googleDriveRoutes = router(
  [
    ['GET', '/google-drive', manage, getStatus],
    ['PUT', '/google-drive', manage, queued(putPreferences)],
    ['GET', '/google-drive/destinations', manage, queued(async () => ({ destinations: await listDestinations() }))],
    ['POST', '/google-drive/destinations', manage, queued(() => createDestination().then(getStatus))],
    ['POST', '/google-drive/connect', manage, queued(postConnect)],
    ['POST', '/google-drive/disconnect', manage, queued(() => disconnect().then(getStatus))],
    ['POST', '/google-drive/backup-now', manage, postBackup],
    ['GET', '/google-drive/jobs/:jobId', manage, showJob],
    ['POST', '/google-drive/jobs/:jobId/cancel', manage, postCancel],
    ['GET', '/google-drive/backups', manage, queued(listBackups)],
    ['POST', '/google-drive/restore', manage, requireMasterPin, postRestore],
  ],
  { failures: DRIVE_FAILURES },
);

/** What one step has saved is kept even when a later step fails. */
async function putPreferences(req: ApiRequest) {
  const body = bodyOf(req);
  if (body.warning_acknowledged === true) acknowledgeWarning();
  updatePreferences(body);
  if (body.destination_folder_id !== undefined) await setDestination(body.destination_folder_id);
  return getStatus();
}

function postConnect(req: ApiRequest) {
  const { allow_switch, warning_acknowledged } = bodyOf(req);
  const signal = getHttpRequestSignal(req);
  const request = { signal, allowSwitch: allow_switch === true, warningAcknowledged: warning_acknowledged === true };
  return connect(request).then(getStatus, (error) => (signal?.aborted ? new Answer(503) : Promise.reject(error)));
}

function postBackup(req: ApiRequest) {
  if (bodyOf(req).warning_acknowledged === true) acknowledgeWarning();
  startBackupJob();
  return new Answer(202, getStatus());
}

function showJob(req: ApiRequest) {
  return { job: getJob(param(req, 'jobId')) ?? refuse(404, 'not_found') };
}

function postCancel(req: ApiRequest) {
  cancelJob(param(req, 'jobId'));
  return getStatus();
}

function listBackups(req: ApiRequest) {
  return listRemoteBackupsPage(parseBackupPaginationQuery(req.query.limit, req.query.cursor));
}

function postRestore(req: ApiRequest) {
  const { confirmation, file_id, expected_sha256 } = bodyOf(req);
  if (confirmation !== DRIVE_RESTORE_CONFIRMATION) refuse(400, 'confirmation_required');
  startRestoreJob(file_id, expected_sha256);
  return new Answer(202, getStatus());
}
