/*
 * Compares a live schema snapshot with a reference one and turns each difference it looks for into
 * a finding. `diffSchemas` walks the reference tables, then its triggers, then the live tables
 * that the reference lacks, and the helpers below it compare columns, indexes and foreign keys.
 * Every finding is built by `forReview` or by `safe`, which decide whether it may be applied
 * automatically. Nothing here touches the database: repairs are only suggested as SQL text.
 * Results depend on both snapshots alone, so a fresh snapshot is needed after a repair.
 */
import { indexBy } from '../../rules/lists.ts';
import { isSafeIdentifier } from '../tables.ts';
import { effectiveDefault, type ForeignKeyInfo, foreignKeySignatures } from './pragmas.ts';
import type { ColumnSnapshot, IndexSnapshot, SchemaSnapshot, TableSnapshot, TriggerSnapshot } from './snapshot.ts';

type FindingKind =
  | 'missing_table'
  | 'missing_column'
  | 'column_type_mismatch'
  | 'column_notnull_mismatch'
  | 'column_default_mismatch'
  | 'extra_column'
  | 'missing_index'
  | 'extra_index'
  | 'foreign_key_mismatch'
  | 'missing_trigger'
  | 'extra_table';

interface Subject {
  table: string;
  column?: string;
  index?: string;
  trigger?: string;
}

interface States {
  currentState?: string;
  idealState?: string;
}

/** One difference from the reference schema. It is safe when adding something repairs it. */
export interface Finding extends Subject, States {
  id: string;
  kind: FindingKind;
  risk: 'safe' | 'manual_review';
  /**
   * True only when `suggestedDdl` is present. A finding can have the risk 'safe' and still be
   * false here, when the reference has no CREATE text to offer.
   */
  autoApplicable: boolean;
  description: string;
  suggestedDdl?: string;
}

const LEFT_ALONE = 'Will not be removed automatically; review before deciding.';

/**
 * Table findings come before trigger findings, so a caller that applies them in order creates
 * tables first. Extra tables come last and are only for review. A live trigger that the reference
 * lacks produces no finding.
 */
export function diffSchemas(live: SchemaSnapshot, ideal: SchemaSnapshot): Finding[] {
  return [
    ...[...ideal.tables.values()].flatMap((table) => diffTable(live.tables.get(table.name), table)),
    ...[...ideal.triggers.values()].filter((trigger) => isTriggerMissing(live, trigger)).map(missingTrigger),
    ...[...live.tables.keys()].filter((table) => !ideal.tables.has(table)).map(extraTable),
  ];
}

/**
 * Every finding starts here, with the cautious values for risk and automatic repair.
 */
function forReview(kind: FindingKind, subject: Subject, description: string, states: States = {}): Finding {
  const { table, column, index, trigger } = subject;
  const member = column ?? index;
  // The id is built from the kind and the names, so the same difference gets the same id on every
  // run. A missing column `note` of `orders` gives "missing_column:orders.note". A trigger is
  // named without its table, as in "missing_trigger:my_trigger", because trigger names are unique
  // in a SQLite schema.
  const id = `${kind}:${trigger ?? (member === undefined ? table : `${table}.${member}`)}`;
  return { id, ...subject, kind, risk: 'manual_review', autoApplicable: false, description, ...states };
}

function safe(
  kind: FindingKind,
  subject: Subject,
  description: string,
  suggestedDdl?: string,
  states?: States,
): Finding {
  // The spread has to come first: the fields after it replace the review values that `forReview`
  // has set.
  return {
    ...forReview(kind, subject, description, states),
    risk: 'safe',
    autoApplicable: suggestedDdl !== undefined,
    suggestedDdl,
  };
}

/**
 * Makes a CREATE statement harmless to repeat when the object already exists. "CREATE UNIQUE INDEX
 * a ON t(x)" becomes "CREATE UNIQUE INDEX IF NOT EXISTS a ON t(x)". Null or empty text gives
 * undefined, which makes `safe` mark the finding as not applicable automatically.
 */
function conditional(createSql: string | null): string | undefined {
  if (!createSql) return undefined;
  if (/IF\s+NOT\s+EXISTS/i.test(createSql)) return createSql;
  // The pattern is anchored at the start, so a CREATE inside a trigger body or a default stays as
  // it is. Text that does not match, such as CREATE VIRTUAL TABLE, is returned unchanged.
  return createSql.replace(/^\s*(CREATE\s+(?:TABLE|(?:UNIQUE\s+)?INDEX|TRIGGER))\s+/i, '$1 IF NOT EXISTS ');
}

function diffTable(live: TableSnapshot | undefined, ideal: TableSnapshot): Finding[] {
  // Members are compared only when the table exists. A missing table gives one finding, and its
  // indexes are reported by the next comparison after it has been created.
  if (live) return [...diffColumns(live, ideal), ...diffIndexes(live, ideal), ...diffForeignKeys(live, ideal)];
  const { name: table, createSql } = ideal;
  return [
    safe('missing_table', { table }, `Table "${table}" is missing.`, conditional(createSql), {
      idealState: createSql ?? undefined,
    }),
  ];
}

function extraTable(table: string): Finding {
  const description = `Table "${table}" isn't part of the expected schema — may be legitimate custom data or leftover from a removed feature. ${LEFT_ALONE}`;
  return forReview('extra_table', { table }, description);
}

function diffColumns(live: TableSnapshot, ideal: TableSnapshot): Finding[] {
  const liveColumns = indexBy(live.columns, ({ name }) => name);
  // Matching is by name, so column order does not matter and a renamed column shows up as one
  // missing and one extra. `flatMap` drops columns without differences, because `diffColumn`
  // returns an empty list for them.
  const expected = ideal.columns.flatMap((column) => {
    const present = liveColumns.get(column.name);
    return present ? diffColumn(ideal.name, present, column) : [missingColumn(ideal, column)];
  });
  const extra = live.columns.filter((column) => !ideal.columns.some(({ name }) => name === column.name));
  return [...expected, ...extra.map((column) => extraColumn(live.name, column))];
}

/**
 * The three checks are independent, so one column can give up to three findings. All of them are
 * for review, since SQLite has no ALTER TABLE form that simply changes a column's type.
 */
function diffColumn(table: string, live: ColumnSnapshot, ideal: ColumnSnapshot): Finding[] {
  const findings: Finding[] = [];
  const report = (kind: FindingKind, aspect: string, state: (column: ColumnSnapshot) => string) => {
    const description = `Column "${ideal.name}" ${aspect} differs from the expected schema.`;
    findings.push(
      forReview(kind, { table, column: ideal.name }, description, {
        currentState: state(live),
        idealState: state(ideal),
      }),
    );
  };
  if (typeWithoutSize(live) !== typeWithoutSize(ideal))
    report('column_type_mismatch', 'type', ({ type }) => type || '(none)');
  if (live.notnull !== ideal.notnull) {
    report('column_notnull_mismatch', 'NOT NULL constraint', ({ notnull }) => (notnull ? 'NOT NULL' : 'nullable'));
  }
  // The defaults are compared in the form that `effectiveDefault` gives them, but the finding
  // shows the raw text from each snapshot.
  if (effectiveDefault(live.dfltValue) !== effectiveDefault(ideal.dfltValue))
    report('column_default_mismatch', 'default value', ({ dfltValue }) => dfltValue ?? 'none');
  return findings;
}

/** SQLite ignores the size in a type such as VARCHAR(20). */
function typeWithoutSize({ type }: ColumnSnapshot): string {
  // Removes one or two numbers in parentheses: VARCHAR(20) and VARCHAR(50) both become VARCHAR,
  // and DECIMAL(10, 2) becomes DECIMAL.
  return type.replace(/\(\s*\d+\s*(,\s*\d+\s*)?\)/, '').trim();
}

function missingColumn(ideal: TableSnapshot, { name: column, type, notnull, dfltValue }: ColumnSnapshot): Finding {
  const subject = { table: ideal.name, column };
  const missing = `Column "${column}" is missing from "${ideal.name}"`;
  // The default is SQL text and is inserted as it stands, with any quotes it has. Null means that
  // no default was declared, which differs from a default that is an empty string literal.
  const defaultClause = dfltValue === null ? '' : ` DEFAULT ${dfltValue}`;
  const states = { idealState: `${type}${notnull ? ' NOT NULL' : ''}${defaultClause}` };
  // SQLite refuses to add a NOT NULL column without a default, so no statement is suggested here.
  if (notnull && dfltValue === null) {
    const description = `${missing} and is NOT NULL with no default — cannot be added automatically on a non-empty table.`;
    return forReview('missing_column', subject, description, states);
  }
  const reference = referenceClause(ideal.foreignKeys.find(({ from }) => from === column));
  const statement = `ALTER TABLE ${ideal.name} ADD COLUMN ${column} ${type}${defaultClause}${reference}`;
  return safe('missing_column', subject, `${missing}.`, statement, states);
}

function referenceClause(key: ForeignKeyInfo | undefined): string {
  // Without a key, a named target column or plain identifiers, the clause is empty and the column
  // is suggested without a reference. The names go into the SQL unquoted, which is why they are
  // checked.
  if (!key?.to || !isSafeIdentifier(key.table) || !isSafeIdentifier(key.to)) return '';
  // NO ACTION is SQLite's default and is left out. A key to `suppliers(id)` with SET NULL on
  // delete and NO ACTION on update gives " REFERENCES suppliers(id) ON DELETE SET NULL".
  const action = (event: string, rule: string) => (rule === 'NO ACTION' ? '' : ` ON ${event} ${rule}`);
  return ` REFERENCES ${key.table}(${key.to})${action('DELETE', key.on_delete)}${action('UPDATE', key.on_update)}`;
}

function extraColumn(table: string, { name: column, type }: ColumnSnapshot): Finding {
  const description = `Column "${column}" on "${table}" isn't part of the expected schema — may be legitimate custom data or a leftover from a partial migration. ${LEFT_ALONE}`;
  return forReview('extra_column', { table, column }, description, { currentState: type });
}

/** Indexes are told apart by what they cover, not by their names. */
function diffIndexes(live: TableSnapshot, ideal: TableSnapshot): Finding[] {
  const table = ideal.name;
  // Column order is part of the shape, so an index on (a, b) does not stand in for one on (b, a).
  // Uniqueness counts too.
  const shape = ({ unique, columns }: IndexSnapshot) => JSON.stringify([unique, columns]);
  // Serves both directions: swapping the arguments turns the missing indexes into the extra ones.
  const without = (indexes: IndexSnapshot[], others: IndexSnapshot[]) =>
    indexes.filter((index) => !others.some((other) => shape(other) === shape(index)));

  const missing = without(ideal.indexes, live.indexes).map(({ name: index, columns, createSql }) =>
    safe(
      'missing_index',
      { table, index },
      `Index "${index}" (${columns.join(', ')}) is missing on "${table}".`,
      conditional(createSql),
    ),
  );
  const extra = without(live.indexes, ideal.indexes).map(({ name: index }) =>
    forReview(
      'extra_index',
      { table, index },
      `Index "${index}" on "${table}" isn't part of the expected schema. ${LEFT_ALONE}`,
    ),
  );
  return [...missing, ...extra];
}

function diffForeignKeys(live: TableSnapshot, ideal: TableSnapshot): Finding[] {
  // The keys of a table are compared as a whole, so several differing keys still give a single
  // finding that lists both sides in full.
  if (foreignKeySignatures(live.foreignKeys).join() === foreignKeySignatures(ideal.foreignKeys).join()) return [];
  const description = `Foreign keys on "${ideal.name}" differ from the expected schema. SQLite can't add or alter constraints on an existing table without a full rebuild — review manually.`;
  const states = { currentState: describeForeignKeys(live), idealState: describeForeignKeys(ideal) };
  return [forReview('foreign_key_mismatch', { table: ideal.name }, description, states)];
}

function describeForeignKeys({ foreignKeys }: TableSnapshot): string {
  const describe = (key: ForeignKeyInfo) =>
    `${key.from} → ${key.table}.${key.to} (ON DELETE ${key.on_delete}, ON UPDATE ${key.on_update})`;
  return foreignKeys.map(describe).join(', ') || 'none';
}

/** A trigger that feeds a search index must not come back before the index does: every write would then fail. */
function isTriggerMissing(live: SchemaSnapshot, { name, table, createSql }: TriggerSnapshot): boolean {
  // Creating a trigger on a table that does not exist fails, so it is held back until the table is
  // there. Triggers are matched by name.
  if (live.triggers.has(name) || !live.tables.has(table)) return false;
  // A trigger that mentions no such name gives an empty list, and `every` is true for an empty
  // list, so ordinary triggers pass. One that mentions `product_fts` is reported only once the
  // live schema has an object of that name.
  const searchIndexes = createSql?.match(/\b[a-z_]+_fts\b/gi) ?? [];
  return searchIndexes.every((index) => live.objectNames.has(index));
}

function missingTrigger({ name: trigger, table, createSql }: TriggerSnapshot): Finding {
  return safe(
    'missing_trigger',
    { table, trigger },
    `Trigger "${trigger}" is missing on "${table}".`,
    conditional(createSql),
  );
}
