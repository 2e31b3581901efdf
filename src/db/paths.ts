import { dirname, join, resolve } from 'node:path';
import { envText } from '../platform/environment.ts';
import { host } from '../platform/host.ts';
import { packageRoot } from '../platform/package-root.ts';

export function getDbPath(): string {
  const override = envText('MIREL_E2E_DB_PATH');
  return override ? resolve(override) : resolve(host().isInstalled ? host().dataDir : packageRoot(), 'mirel.db');
}

/** Where the owner keeps configuration files, such as the one for remote access. */
export function getConfigDir(): string {
  return envText('PELLIC_CONFIG_DIR') ?? dirname(getDbPath());
}

/** Holds the managed backups, and the journal and snapshot of a database replacement. */
export function getBackupDir(): string {
  return resolve(host().dataDir, 'backups');
}

export function getDbInitializedMarkerPath(): string {
  return join(host().dataDir, '.mirel-db-initialized');
}
