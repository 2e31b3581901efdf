/*
 * Runs the Drive download and upload code against a local HTTP peer while the test moves the clock
 * by hand, so that 30-second limits can pass at once. The download test drives the timer from
 * outside, byte by byte. The upload test moves it from inside the peer's handler, where each
 * answer also decides how much of a chunk counts as kept.
 */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createDriveClient, createOAuthClient } from '../../src/links/drive/google/client.ts';
import { googleEndpoints, PUBLIC_GOOGLE } from '../../src/links/drive/google/endpoints.ts';
import { uploadResumably } from '../../src/links/drive/google/resumable-upload.ts';
import { streamingFetch } from '../../src/links/drive/google/transport.ts';
import { startHttpPeer } from '../support/loopback.ts';

const { signal } = new AbortController();
const KIB = 1024;

beforeEach(() => {
  vi.useRealTimers();
  // Only these three are faked. Other timers stay real, so the sockets of the local peer go on
  // working while the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  googleEndpoints.provide(PUBLIC_GOOGLE);
});
afterEach(() => void vi.useRealTimers());

it('lets a download take as long as it moves, and gives up 30 seconds after it has stalled', async () => {
  let line: ServerResponse | undefined;
  const { origin } = await startHttpPeer((_request, res) => {
    line = res;
    res.flushHeaders();
  });
  const content = (await streamingFetch(signal)(origin)).body?.getReader();
  // Three waits of 29 seconds make 87 in all, far past 30, so this passes only if each byte starts
  // the limit afresh.
  for (const byte of [1, 2, 3]) {
    const next = content?.read();
    await vi.advanceTimersByTimeAsync(29_000);
    line?.write(Buffer.of(byte));
    expect((await next)?.value).toEqual(Uint8Array.of(byte));
  }
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes. The wait for "close" below is set up early too, or the event could be missed.
  const stalled = expect(content?.read()).rejects.toMatchObject({ code: 'offline', retryable: true });
  const hungUp = line && once(line, 'close');
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all([stalled, hungUp]);
});

it('gives each chunk of an upload its own 30 seconds, and goes on from what Drive has kept', async () => {
  const { origin, requests } = await startHttpPeer(({ method }, res) => {
    if (method === 'POST') return void res.writeHead(200, { location: `${origin}/session` }).end();
    // Three chunks at 20 seconds each take 60, more than one limit shared by the whole upload
    // would allow.
    vi.advanceTimersByTime(20_000);
    // The current request is already counted: the POST is 1, so the first PUT finds 100 KiB at
    // index 2 and the second 356 KiB at index 3. The third finds nothing, which ends the upload
    // with the file's id.
    const kept = [0, 0, 100 * KIB, 356 * KIB][requests.length];
    return kept ? void res.writeHead(308, { range: `bytes=0-${kept - 1}` }).end() : { id: 'uploaded' };
  });
  googleEndpoints.provide({ ...PUBLIC_GOOGLE, api: origin });
  const oauth = await createOAuthClient({ clientId: 'id', clientSecret: 'secret' }, signal);
  oauth.setCredentials({ access_token: 'token' });

  const id = await uploadResumably(await createDriveClient(oauth, 'marker', signal), {
    metadata: { mimeType: 'application/pdf' },
    fields: 'id',
    size: 400 * KIB,
    read: (start, end) => Buffer.alloc(end - start),
  });
  expect(id).toBe('uploaded');
  expect(requests.slice(1).map(({ headers }) => headers['content-range'])).toEqual([
    'bytes 0-262143/409600',
    'bytes 102400-364543/409600',
    'bytes 364544-409599/409600',
  ]);
});
