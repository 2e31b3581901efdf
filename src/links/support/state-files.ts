import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getDbPath } from '../../db/paths.ts';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { errorCode } from '../../rules/errors.ts';
import { type Fields, isRecord, parseJson } from '../../rules/fields.ts';

/** No fields for a missing file. Throws for a broken one, without quoting its content, which may hold a key. */
export function readJsonFile(path: string): Fields {
  try {
    const content = parseJson(readFileSync(path, 'utf8'));
    if (!isRecord(content)) throw new Error('not a JSON object');
    return content;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {};
    throw error;
  }
}

/** Kept outside the database, so that no backup includes the file and no restore rolls it back. */
export function supportStatePath(fileName: string): string {
  return join(dirname(getDbPath()), fileName);
}

export function writeStateFile(fileName: string, content: object): void {
  writeFileAtomically(supportStatePath(fileName), JSON.stringify(content));
}
