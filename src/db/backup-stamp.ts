import { openSqlite } from '../platform/sqlite.ts';

/** Turns a copy of the database into a backup: one self-contained file, stamped with its schema and app version. */
export function stampBackupFile(path: string, schemaVersion: number, appVersion: string): void {
  const backup = openSqlite(path);
  try {
    backup.pragma('journal_mode = DELETE');
    backup.transaction(() => {
      backup.exec('CREATE TABLE IF NOT EXISTS _mirel_meta (key TEXT PRIMARY KEY, value TEXT)');
      backup.pragma(`user_version = ${schemaVersion}`);
      const put = backup.prepare('INSERT OR REPLACE INTO _mirel_meta (key, value) VALUES (?, ?)');
      put.run('schema_version', String(schemaVersion));
      put.run('backup_created_at', new Date().toISOString());
      put.run('app_version', appVersion);
    })();
  } finally {
    backup.close();
  }
}
