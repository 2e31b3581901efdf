import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';
import { closeDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { readIdealSchema } from '../../src/db/schema/reference.ts';
import { insertRow } from '../../src/db/sql.ts';
import { setHost } from '../../src/platform/host.ts';
import { createWindowlessHost } from '../../src/platform/windowless-host.ts';
import { clock, TEST_START } from './clock.ts';

/** Gives each test an empty data folder and no register, for what happens before one runs. */
export function useDataFolder(): void {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'mirel-test-'));
    vi.stubEnv('MIREL_E2E_USER_DATA_DIR', join(folder, 'data'));
    // A test that makes removals fail would otherwise leave the register's staged files behind.
    vi.stubEnv('TMPDIR', folder);
    setHost(createWindowlessHost());
    clock.set(TEST_START);
  });
  afterEach(() => {
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
}

let migrated: Buffer | undefined;

/** Opens a new database without running the migrations again for every test. */
export function openNewDatabase(): void {
  migrated ??= readIdealSchema(LATEST_SCHEMA_VERSION, (db) => db.serialize());
  closeDatabase();
  writeFileSync(getDbPath(), migrated);
  initDatabase();
}

export function addRow(table: string, row: Record<string, unknown>): number {
  return insertRow(table, row);
}
