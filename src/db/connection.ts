import type { Database, Transaction } from 'better-sqlite3';
import { log } from '../platform/log.ts';
import { CodedError } from '../rules/errors.ts';

let live: { db: Database; transaction: Transaction<(work: () => void) => void> } | undefined;
let accessClosed = false;
let settingsRevision = 0;
let awaitingCommit: (() => void)[] = [];

/** Makes a newly opened connection the live one. */
export function adoptConnection(db: Database): void {
  live = { db, transaction: db.transaction((work: () => void) => work()) };
  bumpSettingsRevision();
}

export function closeDatabase(): void {
  if (!live) return;
  live.db.close();
  live = undefined;
  bumpSettingsRevision();
  log.info('[DB] Database closed');
}

/** From here on `getDatabase` refuses. There is no way back. */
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
