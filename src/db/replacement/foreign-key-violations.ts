import type { Database } from 'better-sqlite3';
import { columnsOf, foreignKeysOf } from '../schema/pragmas.ts';
import { sql } from '../sql.ts';
import { quoteIdentifier } from '../tables.ts';

interface Violation {
  table: string;
  rowid: number | null;
  parent: string;
  fkid: number;
}

/** A key for each dangling reference. It is made of the row's own values, so it is the same in a copy of the data. */
export function getForeignKeyViolationKeys(db: Database): Set<string> {
  const violations = sql<Violation>('SELECT * FROM pragma_foreign_key_check', db).all();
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
