import { closeSync, openSync } from 'node:fs';
import type { Database, Transaction } from 'better-sqlite3';
import { log } from '../platform/log.ts';
import { CodedError } from '../rules/errors.ts';
import { CommitFailure } from '../rules/refusal.ts';

let live: { db: Database; transaction: Transaction<(work: () => void) => void>; descriptor?: number } | undefined;
let accessClosed = false;
let settingsRevision = 0;
let awaitingCommit: (() => void)[] = [];
let replacement = new AbortController();

/** Makes a newly opened connection the live one. */
export function adoptConnection(db: Database): void {
  live = { db, transaction: db.transaction((work: () => void) => work()) };
  bumpSettingsRevision();
  announceReplacement();
}

export function closeDatabase(): void {
  if (!live) return;
  live.db.close();
  if (live.descriptor !== undefined) closeSync(live.descriptor);
  live = undefined;
  bumpSettingsRevision();
  announceReplacement();
  log.info('[DB] Database closed');
}

/**
 * Aborts when the shop's data is next replaced: by a restore, an import or a reset, but not by a backup. Work that
 * waits for the network gets this signal first and stops when it aborts, because the rows and keys it read are gone.
 */
export function replacementSignal(): AbortSignal {
  return replacement.signal;
}

/** Aborts `replacementSignal`. Opening or closing does this already; call it after replacing the rows in place. */
export function announceReplacement(): void {
  const ended = replacement;
  replacement = new AbortController();
  ended.abort();
}

export function isDatabaseOpen(): boolean {
  return live !== undefined;
}

/** After this, `getDatabase` throws. It cannot be undone. */
export function closeDatabaseAccess(): void {
  accessClosed = true;
}

export function isDatabaseAccessClosed(): boolean {
  return accessClosed;
}

export function assertDatabaseAccessOpen(): void {
  if (accessClosed) throw new CodedError('ERR_SHUTDOWN_ABORTED', 'Database access is closed during shutdown');
}

/** The live connection. Borrow it for one call only: a restore replaces it. */
export function getDatabase(): Database {
  assertDatabaseAccessOpen();
  return currentConnection();
}

/** The live connection even while shutting down, for work that must finish before the file is closed. */
export function currentConnection(): Database {
  return requireLive().db;
}

/** The version of the last migration that was applied. */
export function getCurrentSchemaVersion(db: Database = currentConnection()): number {
  return Number(db.pragma('user_version', { simple: true }));
}

/**
 * The only way to read or flush the live file from outside SQLite; it stays open as long as the connection. Closing any
 * descriptor of the file would drop the connection's POSIX locks, and another program could then delete the log under it.
 */
export function liveFileDescriptor(): number {
  const connection = requireLive();
  connection.descriptor ??= openSync(connection.db.name, 'r+');
  return connection.descriptor;
}

function requireLive() {
  if (!live) throw new Error('Database not initialized');
  return live;
}

/** Runs synchronous work in one transaction; inside another one, as a savepoint of it. */
export function withTxn<T>(work: () => T): T {
  const { db, transaction } = requireLive();
  const waitingBefore = awaitingCommit.length;
  let result!: T;
  try {
    transaction(() => {
      result = work();
      if (result instanceof Promise) throw new TypeError('A transaction cannot wait for a promise');
    });
  } catch (error) {
    awaitingCommit.length = waitingBefore;
    throw error;
  }
  if (!db.inTransaction) {
    const due = awaitingCommit;
    awaitingCommit = [];
    for (const action of due) action();
  }
  return result;
}

/** `withTxn` for operations that report the outcome of a failure: it distinguishes a failed commit from failed work. */
export function withReportedTxn<T>(work: () => T): T {
  let workDone = false;
  try {
    return withTxn(() => {
      const result = work();
      workDone = true;
      return result;
    });
  } catch (error) {
    throw workDone ? new CommitFailure(error) : error;
  }
}

/** Runs the action once the surrounding `withTxn` has committed, at once outside of one, and never after a rollback. */
export function afterCommit(action: () => void): void {
  if (live?.db.inTransaction) awaitingCommit.push(action);
  else action();
}

/** Changes whenever a setting or a user may have changed. Only the change means anything, not the number. */
export function getSettingsRevision(): number {
  return settingsRevision;
}

export function bumpSettingsRevision(): void {
  settingsRevision += 1;
}
