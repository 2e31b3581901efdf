import type { Database } from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { migrateReference } from '../../src/db/migrations/runner.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';

/** A database as a release of that schema version left it, in memory unless a file is named. */
export function databaseAt(version: number, file = ':memory:'): Database {
  const db = openSqlite(file);
  onTestFinished(() => {
    db.close();
  });
  db.pragma('foreign_keys = OFF');
  migrateReference(db, version);
  return db;
}

/** Fills a database at `version` and upgrades it, to the latest version unless told where to stop. */
export function upgraded(version: number, script: string, target?: number): Database {
  const db = databaseAt(version);
  db.exec(script);
  migrateReference(db, target);
  return db;
}

export function rows(db: Database, query: string): unknown[] {
  return db.prepare(query).raw().all();
}

export function settingsOf(db: Database): Record<string, string> {
  return Object.fromEntries(db.prepare<[], [string, string]>('SELECT key, value FROM settings').raw().all());
}
