import { type ClientRequest, request as httpRequest, type IncomingMessage, type RequestOptions } from 'node:http';
import { isIP } from 'node:net';
import { getServerPort } from '../../../platform/ports.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { type Fields, toText } from '../../../rules/fields.ts';
import { canonicalSupportUrl } from './canonical-url.ts';
import type { SendFrame } from './frames.ts';
import { BAD_PATH, supportRequestRefusal } from './refusals.ts';
import { requestContentOf } from './request-content.ts';
import { findLiveSupportSession, sessionHeaders } from './sessions.ts';

const REQUEST_TIMEOUT_MS = 55_000;
const CHUNK_BYTES = 256 * 1024;
const MAX_ERROR_LENGTH = 120;

/** An address reserved for documentation, and so neither this machine nor the shop's network. */
const UNKNOWN_SUPPORT_IP = '198.51.100.1';

const WITHHELD_FROM_CLOUD = ['set-cookie', 'x-renewed-token'];

/** Replays the console's requests against the main listener and streams the answers back. */
export class RequestReplayer {
  readonly #inflight = new Map<string, ClientRequest>();

  constructor(private readonly send: SendFrame) {}

  replay(frame: Fields): void {
    const id = toText(frame.id);
    try {
      this.#admit(id, frame);
    } catch (error) {
      // Such as a method or header that is not HTTP.
      this.#fail(id, 502, errorMessage(error));
    }
  }

  /** Nothing more is sent for the request. */
  abort(id: string): void {
    this.#inflight.get(id)?.destroy();
    this.#inflight.delete(id);
  }

  abortAll(): void {
    for (const id of this.#inflight.keys()) this.abort(id);
  }

  #admit(id: string, frame: Fields): void {
    const session = findLiveSupportSession(frame.sid);
    const path = canonicalSupportUrl(frame.url || '/')?.forward;
    if (!session) this.#fail(id, 401, 'support session ended');
    else if (!path) this.#fail(id, 400, BAD_PATH);
    else {
      const method = toText(frame.method || 'GET').toUpperCase();
      const { headers, body } = requestContentOf(method, frame);
      const refusal = supportRequestRefusal(method, path, body, headers['content-type']);
      // The forwarding header also keeps support out of what only someone at this computer may do.
      const own = { 'x-forwarded-for': clientAddressOf(frame.ip), ...sessionHeaders(session) };
      if (refusal) this.#refuse(id, refusal);
      else this.#forward(id, { method, path, headers: { ...headers, ...own } }, body);
    }
  }

  #forward(id: string, options: Pick<RequestOptions, 'method' | 'path'> & { headers: object }, body: Buffer): void {
    this.abort(id);
    const port = getServerPort();
    const length = body.length > 0 ? { 'content-length': body.length } : {};
    const headers = { ...options.headers, host: `127.0.0.1:${port}`, ...length };
    const request = httpRequest({ ...options, host: '127.0.0.1', port, headers, agent: false });
    this.#inflight.set(id, request);

    const isCurrent = () => this.#inflight.get(id) === request;
    const breakOff = (reason: string) => {
      if (!isCurrent()) return;
      this.abort(id);
      this.#fail(id, 502, reason);
    };
    request.setTimeout(REQUEST_TIMEOUT_MS, () => breakOff('timeout'));
    request.on('error', (error) => breakOff(error.message));
    request.on('response', (answer) => this.#relay(id, answer, isCurrent).catch(() => breakOff('answer broke off')));
    request.end(body.length > 0 ? body : undefined);
  }

  /** Waiting for each frame to leave pauses the local answer, so a slow console never fills the till's memory. */
  async #relay(id: string, answer: IncomingMessage, isCurrent: () => boolean): Promise<void> {
    void this.send({ t: 'head', id, status: answer.statusCode ?? 502, headers: answerHeaders(answer) });
    for await (const piece of piecesOf(answer)) {
      if (!isCurrent()) return;
      await this.send({ t: 'data', id, b64: piece.toString('base64') });
    }
    if (!isCurrent()) return;
    this.#inflight.delete(id);
    await this.send({ t: 'end', id });
  }

  #refuse(id: string, reason: string): void {
    const body = JSON.stringify({ error: `Недоступно поддержке Pellic: ${reason}`, code: 'support_forbidden' });
    void this.send({ t: 'head', id, status: 403, headers: { 'content-type': 'application/json; charset=utf-8' } });
    void this.send({ t: 'data', id, b64: Buffer.from(body).toString('base64') });
    void this.send({ t: 'end', id });
  }

  #fail(id: string, status: number, error: string): void {
    void this.send({ t: 'fail', id, status, error: error.slice(0, MAX_ERROR_LENGTH) });
  }
}

/** Full chunks and then the rest, except that an event stream is never held back. */
async function* piecesOf(answer: IncomingMessage): AsyncGenerator<Buffer> {
  const holdBelow = answer.headers['content-type']?.includes('event-stream') ? 1 : CHUNK_BYTES;
  let held = Buffer.alloc(0);
  for await (const received of answer) {
    held = Buffer.concat([held, received]);
    for (; held.length >= holdBelow; held = held.subarray(CHUNK_BYTES)) yield held.subarray(0, CHUNK_BYTES);
  }
  if (held.length > 0) yield held;
}

function answerHeaders({ headers }: IncomingMessage): Record<string, string> {
  const shown = Object.entries(headers).filter(([name]) => !WITHHELD_FROM_CLOUD.includes(name));
  return Object.fromEntries(shown.map(([name, value]) => [name, [value].flat().join(', ')]));
}

function clientAddressOf(ip: unknown): string {
  const address = toText(ip).replace(/^::ffff:/, '');
  return isIP(address) ? address : UNKNOWN_SUPPORT_IP;
}
