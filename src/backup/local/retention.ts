import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import { findSoundness, type Soundness } from '../soundness.ts';
import { listLocalBackups } from './folder.ts';

export const LOCAL_BACKUP_RETENTION = 5;

/**
 * Keeps the newest sound copies and, for the latest sales, the newest damaged one. A copy that could not be checked stays
 * and counts for nothing; the next backup has it checked again.
 */
export async function pruneLocalBackups(folder: string, signal: AbortSignal): Promise<void> {
  const earlier = fieldsOf(parseJson(unlessUnreadable(() => readFileSync(findingsPath(), 'utf8'))));
  const findings: Record<string, Soundness> = {};
  for (const { name } of listLocalBackups(folder)) {
    const known = earlier[name];
    const finding = isOneOf(['sound', 'damaged'], known) ? known : await check(folder, name, signal);
    if (finding) findings[name] = finding;
  }

  const found = (soundness: Soundness) => Object.keys(findings).filter((name) => findings[name] === soundness);
  for (const name of [...found('sound').slice(LOCAL_BACKUP_RETENTION), ...found('damaged').slice(1)]) {
    try {
      await rm(join(folder, name));
      delete findings[name];
    } catch (error) {
      log.warn(`[LocalBackup] Could not remove old backup ${name}:`, error);
    }
  }
  try {
    writeFileAtomically(findingsPath(), JSON.stringify(findings, null, 2));
  } catch (error) {
    log.warn('[LocalBackup] Could not store what the checks found:', error);
  }
}

async function check(folder: string, name: string, signal: AbortSignal): Promise<Soundness | undefined> {
  const finding = await findSoundness(join(folder, name), signal);
  if (finding === 'damaged') log.error(`[LocalBackup] ${name} is damaged, so no sound backup is removed for it`);
  return finding;
}

/** Without this file, every copy is checked again. */
function findingsPath(): string {
  return join(host().dataDir, 'local-backup-checks.json');
}
