import { randomUUID } from 'node:crypto';
import { open, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Where the bytes of one job wait for a print command. */
export function newPayloadPath(): string {
  return join(tmpdir(), `mirel_print_${process.pid}_${Date.now()}_${randomUUID()}.bin`);
}

/** Keeps the content in a new file, closed to other users, for as long as another program needs it. */
export async function withStagedFile<T>(path: string, content: string | Uint8Array, use: () => Promise<T>): Promise<T> {
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(content).finally(() => file.close());
    return await use();
  } finally {
    await unlink(path).catch(() => {});
  }
}
