import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach } from 'vitest';
import { pickRestoreFile } from '../../src/backup/restore/file-selection.ts';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getBackupDir, getDbPath } from '../../src/db/paths.ts';
import { registerOrderSearchFunctions } from '../../src/db/search-functions.ts';
import { host } from '../../src/platform/host.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import type { Reply } from './client.ts';
import { MASTER_PIN, type Shop, type ShopOptions, useShop } from './shop.ts';

export const WITH_PIN = { master_pin: MASTER_PIN };

/** The stand-in for the open dialog answers with this. */
export const dialog: { choice: string | null } = { choice: null };

/** A shop with a scripted open dialog, whose backup folders are empty when a test begins. */
export function useBackupShop(options: ShopOptions = {}): Shop {
  const shop = useShop({ ...options, host: { chooseRestoreFile: async () => dialog.choice } });
  beforeEach(() => {
    for (const name of backupFolder()) rmSync(join(getBackupDir(), name), { recursive: true });
    rmSync(join(shop.dataDir, 'Harbrin'), { recursive: true, force: true });
  });
  return shop;
}

export async function backUp(shop: Shop): Promise<string> {
  return (await shop.owner.post('/api/db/backup', WITH_PIN).ok()).path;
}

export async function pick(path: string): Promise<string> {
  dialog.choice = path;
  const picked = await pickRestoreFile();
  return picked.canceled ? '' : picked.token;
}

export async function restore(shop: Shop, path: string): Promise<Reply> {
  return shop.owner.post('/api/db/restore', { confirmation: 'RESTORE BACKUP', selection_token: await pick(path) });
}

/** Changes a backup file as another program would. */
export function tamper(path: string, script: string): void {
  const db = openSqlite(path);
  registerOrderSearchFunctions(db);
  db.pragma('foreign_keys = OFF');
  db.exec(script);
  db.close();
}

/** Zeroes the first page of each of these tables or indexes, in a file that is not open. */
export function damage(path: string, ...names: string[]): void {
  zeroPages(path, names);
}

/** With `lastBytes`, only the end of each page, which is where its first rows lie. */
export function zeroPages(path: string, names: string[], lastBytes?: number): void {
  const db = openSqlite(path);
  const size = Number(db.pragma('page_size', { simple: true }));
  const rootPage = db.prepare('SELECT rootpage FROM sqlite_master WHERE name = ?').pluck();
  const pages = names.map((name) => Number(rootPage.get(name)));
  db.close();
  const bytes = readFileSync(path);
  for (const page of pages) bytes.fill(0, page * size - (lastBytes ?? size), page * size);
  writeFileSync(path, bytes);
}

export function damageLiveDatabase(...names: string[]): void {
  closeDatabase();
  damage(getDbPath(), ...names);
  initDatabase();
}

export function backupFolder(): string[] {
  return readdirSync(getBackupDir());
}

/** The journals, snapshots and ".pending" files that exist. A finished replacement leaves none. */
export function leftovers(): string[] {
  return [...backupFolder(), ...readdirSync(host().dataDir)].filter((name) => /-recovery-|\.pending$/.test(name));
}
