/*
 * Serves the maintenance endpoints of the database: health check and fixes, backup files, the
 * local backup switch, the Master PIN, currency change and initialization. Every route asks for
 * database.manage first, and deleting a backup, changing the currency and initializing ask for the
 * Master PIN as well. Most handlers are wrapped with a failure policy that gives the log label and
 * the message for the client. Long-running resets also receive the request's signal.
 */
import { requireTypedPhrase } from '../../backup/failures.ts';
import { deleteBackup, listBackupsPage } from '../../backup/files/catalogue.ts';
import { parseBackupPaginationQuery } from '../../backup/files/pagination.ts';
import { localBackupStatus, setLocalBackupEnabled } from '../../backup/local/service.ts';
import { changeCurrency, INITIALIZE_CONFIRM_PHRASE, initializeDatabase } from '../../backup/reset/commands.ts';
import { getCurrencyResetImpact } from '../../backup/reset/currency.ts';
import { getCurrentSchemaVersion } from '../../db/connection.ts';
import { applySafeFixes, runHealthCheck } from '../../db/schema/health-check.ts';
import { log } from '../../platform/log.ts';
import { isMasterPinFormat, pinText } from '../../rules/access/credentials.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { isList, ownValue } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { isMasterPinAvailable, isMasterPinSet, setMasterPin } from '../../shop/identity/master-pin.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requireMasterPin } from '../http/master-pin-guard.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, type Guard, router } from '../http/router.ts';

const manage = requirePermission('database.manage');

/**
 * The first PIN can be set with the permission alone, since there is none to ask for yet. Once one
 * is set, replacing it goes through requireMasterPin.
 */
const masterPinOnceSet: Guard = (req, res, next) => (isMasterPinSet() ? requireMasterPin(req, res, next) : next());

const CATALOGUE_STATUSES = {
  ERR_INVALID_BACKUP_PAGINATION: 400,
  ERR_INVALID_BACKUP_NAME: 400,
  ERR_BACKUP_NOT_FOUND: 404,
};

function catalogueRefusal(error: unknown): Refusal | undefined {
  // Turns known error codes into statuses and keeps the error's own message: ERR_BACKUP_NOT_FOUND
  // gives a 404. A code outside the table, or no code at all, yields undefined, so the caller must
  // supply its own fallback.
  const status = ownValue(CATALOGUE_STATUSES, errorCode(error) ?? '');
  return status ? new Refusal(status, errorMessage(error)) : undefined;
}

const FAILURES = {
  health: { logAs: '[DB Tools] health-check error:', message: 'Health check failed' },
  fixes: { logAs: '[DB Tools] apply-safe-fixes error:', message: 'Applying fixes failed' },
  list: { logAs: '[DB Tools] list backups error:', message: 'Listing backups failed', translate: catalogueRefusal },
  delete: {
    // Logs each failure itself, including those answered with 400 or 404, and always returns a
    // Refusal because of the 500 at the end.
    translate(error) {
      log.error('[DB Tools] delete backup error:', error);
      return catalogueRefusal(error) ?? new Refusal(500, 'Deleting backup failed');
    },
  },
  localStatus: { logAs: '[DB Tools] local backup status error:', message: 'Could not read local backup status' },
  localUpdate: { logAs: '[DB Tools] local backup update error:', message: 'Could not update local backup setting' },
  masterPin: { logAs: '[DB Tools] set Master PIN error:', message: 'Failed to set Master PIN' },
  impact: { logAs: '[DB Tools] currency reset impact error:', message: 'Could not inspect currency reset impact' },
  initialize: { logAs: '[DB Tools] initialize error:', message: 'Initialize failed' },
} satisfies Record<string, FailurePolicy>;

/**
 * The policy given as the second argument is for the whole router. Routes without failing(), such
 * as /currency-reset and /master-pin/status, have no other.
 */
export const databaseToolsRoutes = router(
  [
    ['GET', '/health-check', manage, failing(FAILURES.health, () => runHealthCheck())],
    ['POST', '/apply-safe-fixes', manage, failing(FAILURES.fixes, (req) => applySafeFixes(findingIdsOf(req)))],
    ['GET', '/backups', manage, failing(FAILURES.list, getBackups)],
    ['POST', '/backups/:fileName/delete', manage, requireMasterPin, failing(FAILURES.delete, postDeleteBackup)],
    ['GET', '/local-backup', manage, failing(FAILURES.localStatus, localBackupStatus)],
    ['PUT', '/local-backup', manage, failing(FAILURES.localUpdate, putLocalBackup)],
    ['GET', '/master-pin/status', manage, getMasterPinStatus],
    ['POST', '/master-pin/reset', manage, masterPinOnceSet, failing(FAILURES.masterPin, postMasterPin)],
    ['GET', '/currency-reset-impact', manage, failing(FAILURES.impact, getCurrencyResetImpact)],
    [
      'POST',
      '/currency-reset',
      manage,
      requireMasterPin,
      (req) => changeCurrency(bodyOf(req), getHttpRequestSignal(req)),
    ],
    ['POST', '/initialize', manage, requireMasterPin, failing(FAILURES.initialize, postInitialize)],
  ],
  { failures: { logAs: '[Server] Error:' } },
);

function findingIdsOf(req: ApiRequest): string[] | undefined {
  const { findingIds } = bodyOf(req);
  // A missing field and an empty list stay distinct: undefined is passed on as undefined, while []
  // satisfies every() and is passed on as an empty list.
  if (findingIds === undefined) return undefined;
  if (isList(findingIds) && findingIds.every((id) => typeof id === 'string')) return findingIds;
  return refuse(400, 'findingIds must be an array of finding id strings');
}

function getBackups({ query }: ApiRequest) {
  return listBackupsPage(parseBackupPaginationQuery(query.limit, query.cursor));
}

async function postDeleteBackup(req: ApiRequest) {
  await deleteBackup(param(req, 'fileName'));
  return { success: true };
}

function putLocalBackup(req: ApiRequest) {
  const { enabled } = bodyOf(req);
  // The text "true" and the number 1 are refused as well. After this line the value is known to be
  // a boolean.
  if (typeof enabled !== 'boolean') refuse(400, 'enabled must be a boolean');
  setLocalBackupEnabled(enabled);
  // Answers with the status read again after the change instead of echoing the request.
  return localBackupStatus();
}

function getMasterPinStatus() {
  return { available: isMasterPinAvailable(), isSet: isMasterPinSet(), schemaVersion: getCurrentSchemaVersion() };
}

function postMasterPin(req: ApiRequest) {
  const body = bodyOf(req);
  const pin = pinText(body.pin).trim();
  if (!isMasterPinFormat(pin)) refuse(400, 'PIN must be exactly 4 digits');
  // The comparison is strict and against the trimmed text, so confirm_pin must be text too: the
  // number 1234 does not match "1234".
  if (body.confirm_pin !== pin) refuse(400, 'PINs do not match');
  // Faults in the input are answered with 400 before this 409, and the PIN is stored only after
  // all three checks have passed.
  if (!isMasterPinAvailable()) refuse(409, 'Master PIN is not available on this device');
  setMasterPin(pin);
  return { success: true };
}

function postInitialize(req: ApiRequest) {
  // Must stay ahead of initializeDatabase, so that a phrase refused here ends the request before
  // the reset begins.
  requireTypedPhrase(bodyOf(req).confirmation_phrase, INITIALIZE_CONFIRM_PHRASE);
  return initializeDatabase(getHttpRequestSignal(req));
}
