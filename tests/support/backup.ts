import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach } from 'vitest';
import { pickRestoreFile } from '../../src/backup/restore/file-selection.ts';
import { getBackupDir } from '../../src/db/paths.ts';
import { registerOrderSearchFunctions } from '../../src/db/search-functions.ts';
import { host } from '../../src/platform/host.ts';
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
  const db = new Database(path);
  registerOrderSearchFunctions(db);
  db.pragma('foreign_keys = OFF');
  db.exec(script);
  db.close();
}

export function backupFolder(): string[] {
  return readdirSync(getBackupDir());
}

/** Journals, snapshots and the boundary's intent: a replacement that has ended leaves none. */
export function leftovers(): string[] {
  return [...backupFolder(), ...readdirSync(host().dataDir)].filter((name) => /-recovery-|\.pending$/.test(name));
}
