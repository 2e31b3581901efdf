import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileNameTime } from '../../rules/backup-names.ts';
import { createBackup } from './create.ts';
import { createStagingFolder } from './staging-folder.ts';

export interface DownloadSnapshot {
  readonly path: string;
  /** The name to offer it under. */
  readonly fileName: string;
  /** Never fails. */
  discard(): Promise<void>;
}

/** A backup that lives only as long as its transfer, which can then run without the maintenance lock. */
export async function createDownloadSnapshot(signal?: AbortSignal): Promise<DownloadSnapshot> {
  const folder = createStagingFolder('download');
  const fileName = `mirel-database-${fileNameTime(new Date())}.db`;
  const discard = () => rm(folder, { recursive: true, force: true }).catch(() => {});
  try {
    const { path } = await createBackup(join(folder, 'mirel-database.db'), signal);
    return { path, fileName, discard };
  } catch (error) {
    await discard();
    throw error;
  }
}
