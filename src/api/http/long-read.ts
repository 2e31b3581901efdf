/** How a handler asks for a read of `reads/catalogue.ts`. The tills are served while it runs. */
import { randomBytes } from 'node:crypto';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Response } from 'express';
import { getDbPath } from '../../db/paths.ts';
import { log } from '../../platform/log.ts';
import { type PrepareRead, runRead } from '../../reads/pool.ts';
import type { FileReadName, ReadArguments, ReadResult, ValueReadName } from '../../reads/protocol.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { errorCode } from '../../rules/errors.ts';
import { Refusal } from '../../rules/refusal.ts';
import { attachmentHeaders, type Download } from './answer.ts';
import type { ApiRequest } from './request.ts';
import { getHttpRequestSignal } from './request-tracking.ts';

/** A download that makes no progress is cut off after one to two times this, which frees its file. */
const STALLED_MS = 5 * MINUTE_MS;
const BYTES_PER_CHUNK = 256 * 1024;

/**
 * From this call on, maintenance does not wait for the request. A handler that goes on to use the database afterwards
 * must do so in `withDatabaseRequest`.
 */
export function longRead<Name extends ValueReadName>(
  req: ApiRequest,
  name: Name,
  ...args: ReadArguments<Name>
): Promise<ReadResult<Name>> {
  return readFor(req, () => ({ name, args }), cancellationOf(req)) as Promise<ReadResult<Name>>;
}

/**
 * Answers with the text that the read yields. The reader writes it to a file at its own speed, so a slow client costs
 * no memory and keeps no transaction open, and a failed read is still answered with an error.
 */
export async function longDownload<Name extends FileReadName>(
  req: ApiRequest,
  res: Response,
  download: Omit<Download, 'content'>,
  name: Name,
  ...args: ReadArguments<Name>
): Promise<void> {
  const signal = cancellationOf(req);
  // Beside the database, because the system's temporary folder may be held in memory.
  const filePath = join(dirname(getDbPath()), `.mirel-export-${randomBytes(8).toString('hex')}`);
  let file!: FileHandle;
  // Created as late as possible: if the register is killed before the reader unlinks the file, it stays on disk.
  const prepare = async () => {
    file = await open(filePath, 'wx+', 0o600);
    return { name, args, filePath };
  };
  try {
    await readFor(req, prepare, signal);
    const { size } = await file.stat();
    res.set({ ...attachmentHeaders(download), 'Content-Length': String(size) });
    await transfer(file, res, signal);
  } finally {
    await file?.close();
    await rm(filePath, { force: true });
  }
}

function readFor(req: ApiRequest, prepare: PrepareRead, signal: AbortSignal): Promise<unknown> {
  const result = runRead(prepare, signal);
  req.leaveDatabaseAdmission?.();
  return result.catch((error) => {
    // A cancelled read is not recorded as a failure, just like a request that is refused during maintenance.
    if (error instanceof Refusal && error.status === 503) req.diagnosticsCaptured = true;
    throw error;
  });
}

async function transfer(file: FileHandle, res: Response, signal: AbortSignal): Promise<void> {
  res.setTimeout(STALLED_MS);
  try {
    await pipeline(file.createReadStream({ start: 0, highWaterMark: BYTES_PER_CHUNK }), res, { signal });
  } catch (error) {
    const isCutOff = signal.aborted || errorCode(error) === 'ERR_STREAM_PREMATURE_CLOSE';
    if (!isCutOff) log.error('[API] Download failed:', error);
  }
}

/** Fires when the shutdown begins or the client goes away. */
function cancellationOf(req: ApiRequest): AbortSignal {
  const control = new AbortController();
  const shutDown = () => control.abort(new Refusal(503, 'Database is shutting down'));
  const hangUp = () => control.abort(new Refusal(503, 'The client closed the connection'));
  const shutdown = getHttpRequestSignal(req);
  if (shutdown?.aborted) shutDown();
  else shutdown?.addEventListener('abort', shutDown);
  if (req.res?.closed) hangUp();
  else req.res?.once('close', hangUp);
  return control.signal;
}
