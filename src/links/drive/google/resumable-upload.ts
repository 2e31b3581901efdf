import { type Fields, fieldsOf } from '../../../rules/fields.ts';
import { classifyDriveError, DriveError } from '../errors.ts';
import { safeId } from '../settings.ts';
import type { DriveClient, DriveItem } from './client.ts';
import { googleEndpoints } from './endpoints.ts';

export interface Upload {
  /** The file whose content is replaced. Without one, a file is created. */
  readonly fileId?: string;
  readonly metadata: DriveItem & { mimeType: string };
  readonly fields: string;
  readonly size: number;
  /** At most the bytes from `start` up to `end`. */
  read(start: number, end: number): Buffer | Promise<Buffer>;
  onProgress?(bytesSent: number): void;
}

/** What Drive knows of an upload. Passed in again, it lets an interrupted upload go on. */
export interface UploadSession {
  /** Whoever knows it can write the file, so it is never stored or logged. */
  url?: string | undefined;
}

/** Drive wants every chunk but the last to be a multiple of this. */
const MIN_CHUNK_BYTES = 256 * 1024;
const MAX_CHUNK_BYTES = 32 * MIN_CHUNK_BYTES;
const RESUME_INCOMPLETE = 308;
/** These do not mean that the folder is missing: the session has expired, and the upload must start again. */
const SESSION_GONE = [404, 410];

/**
 * Drive's resumable upload, which the client library lacks. Each chunk is one request with its own time limit, and
 * chunks grow only while they upload well within that limit. Returns the file's id, if Drive gave a usable one.
 */
export async function uploadResumably(
  drive: DriveClient,
  upload: Upload,
  session: UploadSession = {},
): Promise<string | undefined> {
  const { size } = upload;
  const comfortableMs = googleEndpoints.get().requestTimeoutMs / 10;
  const isResumed = session.url !== undefined;
  session.url ??= await openSession(drive, upload);
  // Only Drive knows how much of an interrupted upload has arrived. It may have been all of it.
  let held: Held = isResumed ? await put(drive, session, `*/${size}`) : { bytes: 0 };
  let chunkBytes = MIN_CHUNK_BYTES;
  while (!held.file) {
    const sent = held.bytes;
    if (sent >= size) throw new DriveError('upload_failed', true, 'Drive has all of the file, but has not finished it');
    upload.onProgress?.(sent);
    const chunk = await upload.read(sent, Math.min(sent + chunkBytes, size));
    const began = performance.now();
    held = await put(drive, session, `${sent}-${sent + chunk.length - 1}/${size}`, chunk);
    // Drive may keep less than it was sent.
    if (!held.file && held.bytes <= sent)
      throw new DriveError('upload_failed', true, `Drive reports ${held.bytes} of ${size} bytes after ${sent}`);
    const wasQuick = performance.now() - began < comfortableMs;
    chunkBytes = wasQuick ? Math.min(chunkBytes * 2, MAX_CHUNK_BYTES) : Math.max(chunkBytes / 2, MIN_CHUNK_BYTES);
  }
  upload.onProgress?.(size);
  const { id } = held.file;
  return safeId(id) ? id : undefined;
}

/** What has arrived: some first bytes, or the whole file, which Drive then describes. */
type Held = { readonly bytes: number; readonly file?: undefined } | { readonly file: Fields };

/** Sends a chunk, or without one only asks what has arrived. */
async function put(drive: DriveClient, session: UploadSession, range: string, chunk?: Buffer): Promise<Held> {
  const { status, headers, data } = await drive.oauth
    .request<unknown>({
      url: session.url ?? '',
      method: 'PUT',
      headers: { 'Content-Range': `bytes ${range}` },
      data: chunk,
      redirect: 'manual',
      validateStatus: (code) => [200, 201, RESUME_INCOMPLETE, ...SESSION_GONE].includes(code),
    })
    .catch((error) => {
      const { code, retryable } = classifyDriveError(error);
      const isInterrupted = code === 'cancelled' || (retryable && code !== 'reauth_required');
      // After any other refusal, Google wants the upload to start again.
      if (!isInterrupted) session.url = undefined;
      throw error;
    });
  if (SESSION_GONE.includes(status)) {
    session.url = undefined;
    throw new DriveError('upload_failed', true, 'Drive no longer has the upload session');
  }
  if (status !== RESUME_INCOMPLETE) return { file: fieldsOf(data) };
  return { bytes: Number(/^bytes=0-(\d+)$/.exec(headers.get('range') ?? '')?.[1] ?? -1) + 1 };
}

async function openSession(drive: DriveClient, { fileId, metadata, fields, size }: Upload): Promise<string> {
  const { api } = googleEndpoints.get();
  const { headers } = await drive.oauth.request({
    url: `${api}/upload/drive/v3/files${fileId ? `/${fileId}` : ''}`,
    method: fileId ? 'PATCH' : 'POST',
    params: { uploadType: 'resumable', fields },
    headers: { 'X-Upload-Content-Type': metadata.mimeType, 'X-Upload-Content-Length': String(size) },
    data: metadata,
  });
  const session = headers.get('location');
  // The token and the file go nowhere but to the host that was asked.
  if (!session?.startsWith(`${api}/`))
    throw new DriveError('upload_failed', true, 'Drive named no usable upload session');
  return session;
}
