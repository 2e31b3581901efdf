import type { Database } from 'better-sqlite3';
import { openSqlite } from '../../platform/sqlite.ts';
import { addUpgradeLeftovers } from '../migrations/leftovers.ts';
import { LATEST_SCHEMA_VERSION, MIGRATIONS } from '../migrations/registry.ts';
import { migrateReference, RUNTIME_ENSURED_SCHEMA_OBJECTS } from '../migrations/runner.ts';
import { registerOrderSearchFunctions } from '../search-functions.ts';
import { getTables } from '../tables.ts';
import { getSchemaDefinitions } from './definitions.ts';
import { columnsOf } from './pragmas.ts';

/** What a database of one version must look like. */
export interface ReferenceSchema {
  /** The columns of each ordinary table, the generated ones included. */
  tables: ReadonlyMap<string, readonly string[]>;
  definitions: ReadonlyMap<string, string>;
  /** The same, with what the migrations may leave in an upgraded database. An object may have either form. */
  upgradedDefinitions: ReadonlyMap<string, string>;
}

/** `key` is the object's "type:name". */
interface SchemaDeviation {
  kind: 'missing_or_different' | 'unapproved';
  key: string;
}

/** A cache, keyed by registry identity. Building a reference runs every migration, so each version is built once. */
const recoveryReferences = new Map<string, ReferenceSchema>();
let recoveryBuilds = 0;

/** A new database in memory, made by the migrations themselves. The caller closes it. Exported for tests. */
export function buildIdealSchemaDb(version = LATEST_SCHEMA_VERSION): Database {
  const db = openSqlite(':memory:');
  try {
    registerOrderSearchFunctions(db);
    db.pragma('foreign_keys = OFF');
    migrateReference(db, version);
    db.pragma('foreign_keys = ON');
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

export function readIdealSchema<T>(version: number, read: (db: Database) => T): T {
  const db = buildIdealSchemaDb(version);
  try {
    return read(db);
  } finally {
    db.close();
  }
}

/** Changes whenever the migrations that lead to this version may have changed. */
function getMigrationRegistryIdentity(version = LATEST_SCHEMA_VERSION): string {
  return [version, MIGRATIONS.length, MIGRATIONS.at(-1)?.version, MIGRATIONS.at(-1)?.name].join(':');
}

export function getRecoverySchemaReference(version = LATEST_SCHEMA_VERSION): ReferenceSchema {
  const identity = getMigrationRegistryIdentity(version);
  let reference = recoveryReferences.get(identity);
  if (!reference) {
    recoveryBuilds += 1;
    reference = readIdealSchema(version, describeReference);
    recoveryReferences.set(identity, reference);
  }
  return reference;
}

function describeReference(db: Database): ReferenceSchema {
  const tables = new Map(getTables(db).map((table) => [table, columnsOf(db, table).map(({ name }) => name)]));
  const definitions = getSchemaDefinitions(db);
  addUpgradeLeftovers(db);
  return { tables, definitions, upgradedDefinitions: getSchemaDefinitions(db) };
}

/** The first object that is missing from `found`, or that the migrations cannot have made in that form. */
export function findSchemaDeviation(
  found: ReadonlyMap<string, string>,
  { definitions, upgradedDefinitions }: ReferenceSchema,
): SchemaDeviation | undefined {
  const isSound = (key: string) =>
    found.has(key)
      ? [definitions.get(key), upgradedDefinitions.get(key)].includes(found.get(key))
      : RUNTIME_ENSURED_SCHEMA_OBJECTS.has(key);
  const key = [...definitions.keys(), ...found.keys()].find((candidate) => !isSound(candidate));
  if (key === undefined) return undefined;
  return { kind: definitions.has(key) ? 'missing_or_different' : 'unapproved', key };
}

/** Exported for tests. */
export function getRecoverySchemaBuildCount(): number {
  return recoveryBuilds;
}

/** Exported for tests. */
export function clearRecoverySchemaReference(): void {
  recoveryReferences.clear();
}
