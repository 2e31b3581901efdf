import type { Database } from 'better-sqlite3';

// Names and definitions given to these functions are constants of the steps, never outside input.

/** The table's column names, generated ones included; empty when there is no such table. */
export function allColumns(db: Database, table: string): string[] {
  return db.prepare<[string], string>('SELECT name FROM pragma_table_xinfo(?)').pluck().all(table);
}

export function hasColumn(db: Database, table: string, column: string): boolean {
  return allColumns(db, table).includes(column);
}

/** The stored CREATE statement of a table, or undefined when there is no such table. */
export function tableSql(db: Database, table: string): string | undefined {
  return db
    .prepare<[string], string>("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?")
    .pluck()
    .get(table);
}

/** Adds, in the order given, each column that the table lacks. */
export function addColumns(db: Database, table: string, definitions: Record<string, string>): void {
  const present = allColumns(db, table);
  for (const [column, definition] of Object.entries(definitions)) {
    if (!present.includes(column)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
  }
}

export function dropColumn(db: Database, table: string, column: string): void {
  if (hasColumn(db, table, column)) db.exec(`ALTER TABLE ${table} DROP COLUMN ${column}`);
}

/**
 * Gives a table a new definition, which SQLite cannot do in place. `fill` copies the rows into the replacement,
 * whose name it is told. The table's indexes go with the old table, so the caller creates them again.
 *
 * The replacement is the one renamed: renaming the old table away would take other tables' references with it.
 */
export function rebuildTable(
  db: Database,
  table: string,
  definition: string,
  fill: (replacement: string) => void,
  replacement = `${table}_rebuilt`,
): void {
  db.exec(`DROP TABLE IF EXISTS ${replacement}; CREATE TABLE ${replacement} (${definition})`);
  fill(replacement);
  db.exec(`DROP TABLE ${table}; ALTER TABLE ${replacement} RENAME TO ${table}`);
}

/**
 * Copies every row by the target's column names. A column that the source lacks fails the copy, unless it is
 * listed as optional and so takes its default.
 */
export function copyRows(db: Database, source: string, target: string, optional: readonly string[] = []): void {
  const present = allColumns(db, source);
  const columns = allColumns(db, target)
    .filter((column) => present.includes(column) || !optional.includes(column))
    .join(', ');
  db.exec(`INSERT INTO ${target} (${columns}) SELECT ${columns} FROM ${source}`);
}
