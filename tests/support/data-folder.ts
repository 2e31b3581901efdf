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
import { host, setHost } from '../../src/platform/host.ts';
import { createWindowlessHost } from '../../src/platform/windowless-host.ts';
import { clock, TEST_START } from './clock.ts';

/** Gives each test an empty data folder and no register, for what happens before one runs. */
export function useDataFolder(): void {
  beforeEach(() => {
    vi.stubEnv('MIREL_E2E_USER_DATA_DIR', mkdtempSync(join(tmpdir(), 'mirel-test-')));
    setHost(createWindowlessHost());
    clock.set(TEST_START);
  });
  afterEach(() => {
    closeDatabase();
    rmSync(host().dataDir, { recursive: true, force: true });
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
