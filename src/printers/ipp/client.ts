/** Carries one IPP operation to the print service of this machine, never to a printer or another host. */
import { request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../../rules/errors.ts';
import { buildIppRequest, type IppAttribute, type IppResponse, parseIppResponse } from './messages.ts';

const DEFAULT_CUPS_SOCKET_PATH = '/private/var/run/cupsd';
const DEFAULT_CUPS_HOST = '127.0.0.1';
const DEFAULT_CUPS_PORT = 631;
const IPP_TIMEOUT_MS = 10_000;
/**
 * Counts tries that were refused; the switch from socket to TCP uses none of them.
 */
const MAX_ATTEMPTS = 3;
const RETRY_STEP_MS = 250;

type IppEndpoint = { socketPath: string } | { host: string; port: number };

/** The socket is tried first, and TCP when there is no such file. */
export interface PrintService {
  readonly socketPath: string;
  readonly host: string;
  readonly port: number;
}

export const LOCAL_CUPS: PrintService = {
  socketPath: DEFAULT_CUPS_SOCKET_PATH,
  host: DEFAULT_CUPS_HOST,
  port: DEFAULT_CUPS_PORT,
};

interface IppCall {
  path: string;
  operation: number;
  attributes: readonly IppAttribute[];
  document?: Uint8Array;
  signal?: AbortSignal;
}

/** Only a refused connection is tried again: the service starts on demand, and nothing has been sent to it. */
export async function ippRequest(service: PrintService, call: IppCall): Promise<IppResponse> {
  // Once set it stays set, so tries after a refused TCP connection do not go back to the missing
  // socket.
  let overTcp = false;
  // Has no end condition, because each round returns, throws or prepares another try. Refused
  // connections wait 250 ms, then 500 ms, and the third refusal is thrown.
  for (let attempt = 1; ; ) {
    try {
      return await ippRequestOnce(resolveEndpoint(service, overTcp), call);
    } catch (error) {
      // After an abort the code is left undefined, so neither retry case applies and the error is
      // thrown.
      const code = call.signal?.aborted ? undefined : errorCode(error);
      if (code === 'ENOENT' && !overTcp) overTcp = true;
      else if (code === 'ECONNREFUSED' && attempt < MAX_ATTEMPTS) await delay(RETRY_STEP_MS * attempt++);
      else throw error;
    }
  }
}

function resolveEndpoint({ socketPath, host, port }: PrintService, overTcp: boolean): IppEndpoint {
  return overTcp ? { host, port } : { socketPath };
}

async function ippRequestOnce(endpoint: IppEndpoint, call: IppCall): Promise<IppResponse> {
  const { path, signal } = call;
  // A signal that has already fired does not call a listener added later, so it must be checked
  // here. This also catches an abort during the wait between two tries.
  if (signal?.aborted) throw new Error('aborted');
  // Built anew for each try, so each carries its own request id.
  const message = buildIppRequest(call.operation, call.attributes, call.document);
  const headers = {
    Host: 'localhost',
    'Content-Type': 'application/ipp',
    'Content-Length': message.length,
    Connection: 'close',
  };

  const [status, body] = await new Promise<[number, Buffer]>((resolve, reject) => {
    const exchange = request({ ...endpoint, path, method: 'POST', headers, agent: false, timeout: IPP_TIMEOUT_MS });
    const giveUp = (reason: string) => {
      // Rejecting first fixes the reason; an error that `destroy` then causes cannot replace it.
      // The `timeout` event alone does not end a request, hence the `destroy`.
      reject(new Error(reason));
      exchange.destroy();
    };
    const abort = () => giveUp('aborted');
    // The signal may outlive this request, so the listener is taken off again on `close`, which
    // follows success and failure alike.
    signal?.addEventListener('abort', abort);
    exchange
      .on('close', () => signal?.removeEventListener('abort', abort))
      .on('timeout', () => giveUp('IPP request to local CUPS server timed out'))
      .on('error', reject)
      .on('response', (answer) => buffer(answer).then((bytes) => resolve([answer.statusCode ?? 0, bytes]), reject))
      .end(message);
  });
  // Concerns HTTP only. An IPP error can arrive with HTTP 200, and callers must look for it in
  // `statusCode` of the result.
  if (status < 200 || status > 299) throw new Error(`local CUPS returned HTTP ${status} for ${path}`);
  return parseIppResponse(body);
}
