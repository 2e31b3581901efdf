import { mkdtempSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getDbPath } from '../../db/paths.ts';

/** The names that `createStagingFolder` gives. */
export const STAGING_FOLDER = /^\.mirel-(download|restore-source)-[A-Za-z0-9]{6}$/;

/**
 * A private folder for a copy of the database. It lies beside the database, because the system's temporary folder is often
 * small or held in memory. The caller removes it; after a kill, the next start does.
 */
export function createStagingFolder(purpose: 'download' | 'restore-source'): string {
  return mkdtempSync(join(dirname(getDbPath()), `.mirel-${purpose}-`));
}
