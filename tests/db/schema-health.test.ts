import { beforeEach, describe, expect, it } from 'vitest';
import { getDatabase, getSettingsRevision } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getSchemaDefinitions } from '../../src/db/schema/definitions.ts';
import { applySafeFixes, runHealthCheck } from '../../src/db/schema/health-check.ts';
import {
  buildIdealSchemaDb,
  clearRecoverySchemaReference,
  getRecoverySchemaBuildCount,
  getRecoverySchemaReference,
} from '../../src/db/schema/reference.ts';
import { getTables } from '../../src/db/tables.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';

describe('schema definitions', () => {
  const definitionsOf = (ddl: string) => getSchemaDefinitions(openSqlite(':memory:').exec(ddl));
  const table = "CREATE TABLE t (a TEXT NOT NULL DEFAULT '0' CHECK (a IN ('x)', 'y')), b TEXT REFERENCES t (a))";

  it('are the same however a table came to be', () => {
    const grown = `CREATE TABLE old (b text REFERENCES t(a) /* self */); ALTER TABLE old RENAME TO t;
      ALTER TABLE t ADD COLUMN a TEXT NOT NULL DEFAULT '0' CHECK(a IN ( 'x)',  'y' ))`;
    expect(definitionsOf(grown)).toEqual(definitionsOf(table));
  });

  it.each([
    ["'0'", '0'],
    [' NOT NULL', ''],
    ["'y'", "'z'"],
    ['b TEXT', 'b TEXT COLLATE NOCASE'],
    ['b TEXT', 'b TEXT UNIQUE'],
    ['NOT NULL', 'NOT NULL ON CONFLICT IGNORE'],
    ['t (a))', 't (a) ON DELETE CASCADE)'],
    ['t (a))', 't (a) DEFERRABLE INITIALLY DEFERRED)'],
    ['t (a))', 't (a)) STRICT'],
  ])('differ when %s becomes %s', (from, to) => {
    expect(definitionsOf(table.replace(from, to))).not.toEqual(definitionsOf(table));
  });

  it('come from a reference that is built once for each version', () => {
    const builds = getRecoverySchemaBuildCount();
    expect(getRecoverySchemaReference(120).definitions.has('index:idx_order_items_active_kds')).toBe(false);
    expect(getRecoverySchemaReference().definitions.has('index:idx_order_items_active_kds')).toBe(true);
    expect(getRecoverySchemaReference(LATEST_SCHEMA_VERSION).tables.size).toBe(87);
    expect(getRecoverySchemaBuildCount() - builds).toBe(2);
    clearRecoverySchemaReference();
    getRecoverySchemaReference(120);
    expect(getRecoverySchemaBuildCount() - builds).toBe(3);
  });
});

describe('the health check', () => {
  useDataFolder();
  beforeEach(openNewDatabase);

  const damage = (ddl: string) => getDatabase().exec(ddl);
  const findingIds = () => runHealthCheck().findings.map(({ id }) => id);

  it('finds nothing in a new database, nor in an index under another name', () => {
    damage('DROP INDEX idx_orders_type; CREATE INDEX renamed ON orders (type)');
    expect(runHealthCheck()).toEqual({
      generatedAt: '2026-03-10T12:00:00.000Z',
      liveSchemaVersion: LATEST_SCHEMA_VERSION,
      idealSchemaVersion: LATEST_SCHEMA_VERSION,
      findings: [],
      summary: { safeCount: 0, manualReviewCount: 0 },
    });
  });

  it('puts back a table with its index, a column and a trigger, and drops nothing', () => {
    damage(`DROP TABLE counters; ALTER TABLE categories DROP COLUMN color; DROP TRIGGER trg_orders_search_ai;
      CREATE TABLE notes (text TEXT); ALTER TABLE categories ADD COLUMN own TEXT; CREATE INDEX own ON categories (own)`);
    expect(runHealthCheck().summary).toEqual({ safeCount: 3, manualReviewCount: 3 });
    expect(applySafeFixes()).toEqual({
      applied: [
        'missing_column:categories.color',
        'missing_table:counters',
        'missing_trigger:trg_orders_search_ai',
        'missing_index:counters.idx_counters_active',
      ],
      skipped: [],
      errors: [],
    });
    expect(findingIds()).toEqual(['extra_column:categories.own', 'extra_index:categories.own', 'extra_table:notes']);
  });

  it('can put back any one table of the schema', () => {
    const db = buildIdealSchemaDb();
    db.pragma('foreign_keys = OFF');
    for (const table of getTables(db)) {
      db.exec(`DROP TABLE "${table}"`);
      expect(applySafeFixes(undefined, db), table).toMatchObject({ errors: [], skipped: [] });
    }
    expect(runHealthCheck(db).findings).toEqual([]);
  });

  it('fixes only the chosen findings, and watches a settings table that it made', () => {
    damage('DROP TABLE counters; DROP TABLE settings; DROP INDEX idx_orders_type');
    const chosen = ['missing_table:settings', 'missing_table:counters'];
    expect(applySafeFixes([...chosen, 'DROP TABLE orders']).applied).toEqual(chosen);
    expect(findingIds()).toEqual([
      'missing_index:orders.idx_orders_type',
      'missing_index:counters.idx_counters_active',
    ]);

    const revision = getSettingsRevision();
    addRow('settings', { key: 'a' });
    expect(getSettingsRevision()).toBe(revision + 1);
  });

  it('undoes the first pass when a statement of the second fails', () => {
    damage('DROP TABLE counters; CREATE VIEW idx_counters_active AS SELECT 1');
    expect(applySafeFixes()).toEqual({
      applied: [],
      skipped: [],
      errors: [{ id: 'missing_index:counters.idx_counters_active', error: expect.stringContaining('already') }],
    });
    expect(findingIds()).toEqual(['missing_table:counters']);
    expect(getDatabase().inTransaction).toBe(false);
  });

  it('leaves changed constraints to a person', () => {
    damage(`DROP TABLE revoked_tokens;
      CREATE TABLE revoked_tokens (token_hash text(64) PRIMARY KEY REFERENCES users (id), expires_at TEXT DEFAULT 0);
      CREATE INDEX by_expiry ON revoked_tokens (expires_at)`);
    const { findings } = runHealthCheck();
    expect(findings.map(({ kind, currentState, idealState }) => [kind, currentState, idealState])).toEqual([
      ['column_type_mismatch', 'TEXT', 'INTEGER'],
      ['column_notnull_mismatch', 'nullable', 'NOT NULL'],
      ['column_default_mismatch', '0', 'none'],
      ['missing_column', undefined, 'TEXT NOT NULL'],
      ['foreign_key_mismatch', 'token_hash → users.id (ON DELETE NO ACTION, ON UPDATE NO ACTION)', 'none'],
    ]);
    expect(applySafeFixes()).toEqual({ applied: [], skipped: [], errors: [] });
  });

  it('does not bring back a trigger whose search index is missing', () => {
    damage('DROP TRIGGER trg_orders_search_ai; DROP TABLE orders_search_fts');
    expect(findingIds()).toEqual([]);
  });
});
