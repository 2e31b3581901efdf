import { rest, takeReader } from './pool.ts';
import type { Read } from './protocol.ts';

/**
 * Whether a database file other than the live one is undamaged. Because its reader does not open the live one, reports need
 * not wait for it, and maintenance need not end it.
 */
export async function isUndamagedFile(path: string, signal: AbortSignal): Promise<boolean> {
  signal.throwIfAborted();
  const reader = takeReader();
  const stop = () => void reader.stop();
  signal.addEventListener('abort', stop);
  try {
    const read: Read = { name: 'fileCheck', args: [path] };
    return (await reader.ask({ kind: 'run', read, time: Date.now(), openShift: undefined })) === true;
  } finally {
    signal.removeEventListener('abort', stop);
    if (reader.isUsable) rest(reader);
    else await reader.ended;
  }
}
