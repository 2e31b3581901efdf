import { fetchOutside } from '../../../platform/outbound-http.ts';
import { createDriveShutdownError, DriveError } from '../errors.ts';
import { googleEndpoints } from './endpoints.ts';

/**
 * The HTTP layer under the client library. A request that gets no answer was either cancelled by the operation or
 * counts as a network failure, whatever the error: a refused connection, a reset, a name not found, a time-out.
 */

/** A `fetch` whose whole exchange, the answer's body included, ends with the signal or the time limit. */
export function boundedFetch(signal: AbortSignal, timeoutMs = googleEndpoints.get().requestTimeoutMs): typeof fetch {
  return async (url, init) => {
    try {
      const response = await fetchOutside(addressOf(url), { ...init, feature: 'Google Drive', timeoutMs, signal });
      const body = await response.arrayBuffer();
      return new Response(body.byteLength > 0 ? body : null, response);
    } catch (error) {
      throw noAnswer(signal, error);
    }
  };
}

/** A `fetch` for file content, which may take as long as it keeps arriving: the limit runs from the last chunk. */
export function streamingFetch(signal: AbortSignal): typeof fetch {
  const stalled = new AbortController();
  const either = AbortSignal.any([signal, stalled.signal]);

  async function withinLimit<T>(progress: Promise<T>): Promise<T> {
    const timer = setTimeout(() => stalled.abort(), googleEndpoints.get().requestTimeoutMs).unref();
    try {
      return await progress;
    } catch (error) {
      throw noAnswer(signal, error);
    } finally {
      clearTimeout(timer);
    }
  }

  return async (url, init) => {
    const response = await withinLimit(fetch(url, { ...init, signal: either }));
    const source = response.body?.getReader();
    if (!source) return response;
    const watched = new ReadableStream({
      async pull(sink) {
        const { done, value } = await withinLimit(source.read());
        if (done) sink.close();
        else sink.enqueue(value);
      },
      cancel: () => source.cancel(),
    });
    return new Response(watched, response);
  };
}

function noAnswer(signal: AbortSignal, cause: unknown): Error {
  return signal.aborted ? createDriveShutdownError('Google Drive operation') : new DriveError('offline', true, cause);
}

function addressOf(url: string | URL | Request): string | URL {
  return url instanceof Request ? url.url : url;
}
