import { createBackup } from '../../src/backup/files/create.ts';
import { initializeDatabase } from '../../src/backup/reset/commands.ts';
import { restoreWithMasterPin } from '../../src/backup/restore/commands.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { tamper, WITH_PIN } from './backup.ts';
import { clock } from './clock.ts';
import { MASTER_PIN, type Shop } from './shop.ts';

/** The copy that a wipe makes before migrating is named for the time, so no two wipes may happen in one moment. */
let wipes = 0;

export function wipeDatabase(): Promise<unknown> {
  wipes += 1;
  clock.advance({ seconds: wipes });
  return initializeDatabase();
}

async function prepareRestore(change = '') {
  const { path } = await createBackup();
  tamper(path, change);
  return async () => {
    const answer = await restoreWithMasterPin({ pin: MASTER_PIN, backupPath: path, confirmDataOnly: () => true });
    if (!answer.success) throw new Error(answer.error);
  };
}

async function prepareImport({ owner }: Shop) {
  const data = await owner.get('/api/db/export').ok();
  return () => owner.post('/api/db/import', { ...WITH_PIN, data, overwrite: true }).ok();
}

const ONE_VERSION_OLDER = `
  PRAGMA user_version = ${LATEST_SCHEMA_VERSION - 1};
  UPDATE _mirel_meta SET value = '${LATEST_SCHEMA_VERSION - 1}' WHERE key = 'schema_version'`;

/** Each way of replacing the shop's data. Its function prepares what is needed and returns the one that replaces. */
export const REPLACEMENTS: [string, (shop: Shop) => Promise<() => Promise<unknown>>][] = [
  ['a wipe', async () => wipeDatabase],
  ['a restore', () => prepareRestore()],
  ['a restore of the data alone', () => prepareRestore(ONE_VERSION_OLDER)],
  ['an import', prepareImport],
];
