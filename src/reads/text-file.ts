import { closeSync, openSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

const CHARACTERS_PER_WRITE = 64 * 1024;
const WRITES_PER_SPACE_CHECK = 64;
const SPARE_BYTES = 100 * 1024 * 1024;

/** Fills the empty file that the register has open, and takes its name away. */
export function writeText(path: string, pieces: Iterable<string>): void {
  const file = openSync(path, 'r+');
  try {
    // Both processes have the file open now. Deleting its name means that no file is left behind, however they end.
    rmSync(path);
    let pending = '';
    let writes = 0;
    for (const piece of pieces) {
      pending += piece;
      if (pending.length < CHARACTERS_PER_WRITE) continue;
      writeFileSync(file, pending);
      pending = '';
      if (++writes % WRITES_PER_SPACE_CHECK === 0) requireSpareRoom(dirname(path));
    }
    writeFileSync(file, pending);
  } finally {
    closeSync(file);
  }
}

/** The file shares the disk with the database. A large export must fail before a sale does. */
function requireSpareRoom(folder: string): void {
  const { bavail, bsize } = statfsSync(folder);
  if (bavail * bsize < SPARE_BYTES) throw new Error('The disk is nearly full');
}
