/*
 * Serves the endpoints that move whole databases: export, import, backup, restore, file download
 * and a listing of table sizes. All of them need database.manage, and some ask for the Master PIN
 * too. Export and table sizes run through the long-read helpers, while the download first makes a
 * snapshot, streams it and then discards it. The request's signal is handed to the other
 * operations so that they can react to an abort.
 */
import { basename } from 'node:path';
import type { Response } from 'express';
import { createBackup } from '../../backup/files/create.ts';
import { createDownloadSnapshot, type DownloadSnapshot } from '../../backup/files/download.ts';
import { restoreSelectedFile } from '../../backup/restore/commands.ts';
import { importDatabase } from '../../backup/transfer/import.ts';
import { importNeedsMasterPin, readImportRequest } from '../../backup/transfer/import-request.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { longDownload, longRead } from '../http/long-read.ts';
import { requireMasterPin } from '../http/master-pin-guard.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, userIdOf } from '../http/request.ts';
import { getHttpRequestSignal, trackHttpRequestWork } from '../http/request-tracking.ts';
import { failing, type Guard, router } from '../http/router.ts';

const manage = requirePermission('database.manage');

/**
 * Reads the body with the same function as postImport, so the guard and the import judge the same
 * request. An error thrown while reading it ends the request before a PIN is asked for.
 */
const masterPinUnlessPlainMerge: Guard = (req, res, next) =>
  importNeedsMasterPin(readImportRequest(bodyOf(req))) ? requireMasterPin(req, res, next) : next();

const FAILURES = {
  export: { logAs: '[DB Export] Error:', message: 'Export failed' },
  backup: { logAs: '[DB Backup] Error:', message: 'Backup failed' },
  download: { logAs: '[DB Download] Error:', message: 'Download failed' },
  tables: { logAs: '[DB Tables] Error:', message: 'Could not fetch database tables' },
} satisfies Record<string, FailurePolicy>;

export const databaseRoutes = router(
  [
    ['GET', '/export', manage, failing(FAILURES.export, getExport)],
    ['POST', '/import', manage, masterPinUnlessPlainMerge, postImport],
    ['POST', '/backup', manage, requireMasterPin, failing(FAILURES.backup, postBackup)],
    ['POST', '/restore', manage, (req) => restoreSelectedFile(bodyOf(req), getHttpRequestSignal(req))],
    ['GET', '/download', manage, requireMasterPin, failing(FAILURES.download, getDownload)],
    ['GET', '/tables', manage, failing(FAILURES.tables, getTableSizes)],
  ],
  { failures: { logAs: '[Server] Error:' } },
);

function getExport(req: ApiRequest, res: Response) {
  const download = { fileName: `mirel-export-${fileNameTime(new Date())}.json`, contentType: 'application/json' };
  return longDownload(req, res, download, 'databaseExport');
}

async function getTableSizes(req: ApiRequest) {
  return { tables: await longRead(req, 'tableSizes') };
}

function postImport(req: ApiRequest) {
  return importDatabase(readImportRequest(bodyOf(req)), userIdOf(req), getHttpRequestSignal(req));
}

async function postBackup(req: ApiRequest) {
  const { path, schemaVersion } = await createBackup(undefined, getHttpRequestSignal(req));
  return { success: true, path, filename: basename(path), schemaVersion };
}

async function getDownload(req: ApiRequest, res: Response): Promise<void> {
  const signal = getHttpRequestSignal(req);
  const snapshot = await createDownloadSnapshot(signal);
  // The handler returns once the snapshot exists, not once it has been sent; the remaining
  // transfer is registered as work of this request. The snapshot is discarded however the transfer
  // ends. discard is called without its object, so it must not rely on this.
  void trackHttpRequestWork(req, transfer(snapshot, res, signal).finally(snapshot.discard));
}

/** Resolves however the transfer ends. A shutdown does not wait for a slow connection. */
function transfer({ path, fileName }: DownloadSnapshot, res: Response, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    // Breaks the connection, so the client sees a failed download rather than a short file that
    // looks complete. Several paths may call resolve, but only the first call has an effect.
    const cutOff = () => {
      res.destroy();
      resolve();
    };
    // Both states are checked up front because an abort or close that has already happened fires
    // no further event for the listeners below.
    if (signal?.aborted || res.closed) return cutOff();
    signal?.addEventListener('abort', cutOff);
    res.once('close', resolve);
    // Express does not serve paths with a part that starts with a dot unless dotfiles is set to
    // allow.
    res.download(path, fileName, { dotfiles: 'allow', cacheControl: false }, (error) => {
      if (!error) return resolve();
      log.error('[DB Download] Stream error:', error.message);
      cutOff();
    });
  });
}
