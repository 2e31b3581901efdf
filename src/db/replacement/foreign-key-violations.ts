import type { Database } from 'better-sqlite3';
import { unlessUnreadable } from '../../rules/errors.ts';
import { columnsOf, foreignKeysOf } from '../schema/pragmas.ts';
import { sql } from '../sql.ts';
import { getTables, quoteIdentifier } from '../tables.ts';
import { readIfPossible } from './unreadable.ts';

interface Violation {
  table: string;
  rowid: number | null;
  parent: string;
  fkid: number;
}

/** A key for each dangling reference. It is made of the row's own values, so it is the same in a copy of the data. */
export function getForeignKeyViolationKeys(db: Database): Set<string> {
  return keysOf(db, sql<Violation>('SELECT * FROM pragma_foreign_key_check', db).all());
}

/**
 * The same keys, for a live database that is about to be replaced. Each table is read separately, so a damaged one does
 * not hide the others. For a damaged table the backup's dangling references are used: they may not be new.
 */
export function getReadableViolationKeys(live: Database, backup?: Database): Set<string> {
  const keysIn = (db: Database, table: string) => [
    ...keysOf(db, sql<Violation>('SELECT * FROM pragma_foreign_key_check(?)', db).all(table)),
  ];
  const oldKeysOf = (table: string) =>
    readIfPossible(live, table, () => keysIn(live, table), `the references of ${table}`) ??
    (backup && unlessUnreadable(() => keysIn(backup, table))) ??
    [];
  return new Set(getTables(live).flatMap(oldKeysOf));
}

function keysOf(db: Database, violations: readonly Violation[]): Set<string> {
  return new Set(violations.map((each) => JSON.stringify([each.table, identify(db, each), each.parent, each.fkid])));
}

function identify(db: Database, { table, rowid, fkid }: Violation): unknown {
  if (rowid === null) return null;
  try {
    const primary = columnsOf(db, table)
      .filter(({ pk }) => pk > 0)
      .sort((one, other) => one.pk - other.pk)
      .map(({ name }) => name);
    const foreign = foreignKeysOf(db, table)
      .filter(({ id }) => id === fkid)
      .map(({ from }) => from);
    const columns = [...new Set([...primary, ...foreign])].map(quoteIdentifier).join(', ');
    const row = sql<Record<string, unknown>>(
      `SELECT ${columns} FROM ${quoteIdentifier(table)} WHERE rowid = ?`,
      db,
    ).get(rowid);
    return row ? { primary: primary.map((name) => row[name]), foreign: foreign.map((name) => row[name]) } : rowid;
  } catch {
    return rowid;
  }
}
