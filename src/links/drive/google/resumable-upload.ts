import { fieldsOf } from '../../../rules/fields.ts';
import { DriveError } from '../errors.ts';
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

/** Drive wants every chunk but the last to be a multiple of this. */
const MIN_CHUNK_BYTES = 256 * 1024;
const MAX_CHUNK_BYTES = 32 * MIN_CHUNK_BYTES;
const RESUME_INCOMPLETE = 308;
/** This 404 does not mean that the folder is missing: the session has expired, and the upload must start again. */
const SESSION_GONE = 404;

/**
 * Drive's resumable upload, which the client library lacks. Each chunk is one request with its own time limit, and
 * chunks grow only while they upload well within that limit. Returns the file's id, if Drive gave a usable one.
 */
export async function uploadResumably(drive: DriveClient, upload: Upload): Promise<string | undefined> {
  const url = await openSession(drive, upload);
  const comfortableMs = googleEndpoints.get().requestTimeoutMs / 10;
  let chunkBytes = MIN_CHUNK_BYTES;
  for (let sent = 0; ; ) {
    const chunk = await upload.read(sent, Math.min(sent + chunkBytes, upload.size));
    const began = performance.now();
    const { status, headers, data } = await drive.oauth.request<unknown>({
      url,
      method: 'PUT',
      headers: { 'Content-Range': `bytes ${sent}-${sent + chunk.length - 1}/${upload.size}` },
      data: chunk,
      redirect: 'manual',
      validateStatus: (code) => [200, 201, RESUME_INCOMPLETE, SESSION_GONE].includes(code),
    });
    if (status === SESSION_GONE) throw new DriveError('upload_failed', true, 'Drive no longer has the upload session');
    if (status !== RESUME_INCOMPLETE) {
      upload.onProgress?.(upload.size);
      const { id } = fieldsOf(data);
      return safeId(id) ? id : undefined;
    }

    // Drive may keep less than it was sent.
    const kept = Number(/^bytes=0-(\d+)$/.exec(headers.get('range') ?? '')?.[1] ?? -1) + 1;
    if (kept <= sent || kept >= upload.size)
      throw new DriveError('upload_failed', true, `Drive reports ${kept} of ${upload.size} bytes after ${sent}`);
    sent = kept;
    upload.onProgress?.(sent);
    const wasQuick = performance.now() - began < comfortableMs;
    chunkBytes = wasQuick ? Math.min(chunkBytes * 2, MAX_CHUNK_BYTES) : Math.max(chunkBytes / 2, MIN_CHUNK_BYTES);
  }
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
