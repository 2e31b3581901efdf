import type { Database } from 'better-sqlite3';
import { getForeignKeyViolationKeys } from '../db/replacement/foreign-key-violations.ts';

/** The dangling references that the live database had before a replacement. They may stay, but none may be added. */
export type Baseline = ReadonlySet<string>;

export function countNewViolations(db: Database, baseline: Baseline): number {
  return [...getForeignKeyViolationKeys(db)].filter((key) => !baseline.has(key)).length;
}

export function enforcesForeignKeys(db: Database): boolean {
  return db.pragma('foreign_keys', { simple: true }) === 1;
}

/** Has no effect inside a transaction. */
export function enforceForeignKeys(db: Database, enforce: boolean): void {
  db.pragma(`foreign_keys = ${enforce ? 'ON' : 'OFF'}`);
}
