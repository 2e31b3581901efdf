import { WebSocket } from 'ws';
import { isDatabaseAccessClosed, isDatabaseOpen } from '../../../db/connection.ts';
import { settingOr } from '../../../db/settings/settings-store.ts';
import { envText } from '../../../platform/environment.ts';
import { log } from '../../../platform/log.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { backoffMs } from '../../../rules/backoff.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { type Fields, fieldsOf, parseJson, toText } from '../../../rules/fields.ts';
import { resolveRemoteChannel, webSocketUrl } from '../channels.ts';
import { deviceHeaders } from '../device-key.ts';
import { readDevice, remoteAccessEnabled, writeDevice } from './access.ts';
import type { EndReason, SendFrame } from './frames.ts';
import { RequestReplayer } from './replay.ts';
import { closeSupportSession, openSupportSession, pruneSupportSessions } from './sessions.ts';

const FIRST_CONNECT_MS = 3000;
const RESTART_DELAY_MS = 200;
const RECONNECT_MIN_MS = 5000;
const RECONNECT_MAX_MS = 5 * MINUTE_MS;
const HANDSHAKE_TIMEOUT_MS = 15_000;
const GRACEFUL_CLOSE_MS = 3000;
const PRUNE_MS = 30_000;
const MAX_FRAME_BYTES = 32 * 1024 * 1024;
const MAX_ERROR_LENGTH = 200;

interface Target {
  readonly kind: 'hosted' | 'desktop';
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** Keeps the one outgoing connection over which the support side opens sessions and sends their requests. */
class SupportRemoteClient {
  #socket?: WebSocket;
  #retryTimer?: NodeJS.Timeout;
  /** Set exactly while the client is running. */
  #pruneTimer?: NodeJS.Timeout;
  #failures = 0;
  #lastError: string | null = null;

  readonly #send: SendFrame = (frame) =>
    new Promise((resolve) => {
      if (this.connected) this.#socket?.send(JSON.stringify(frame), () => resolve());
      else resolve();
    });

  readonly #requests = new RequestReplayer(this.#send);

  get connected(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  get lastError(): string | null {
    return this.#lastError;
  }

  start(): void {
    if (this.#pruneTimer) return;
    this.#pruneTimer = setInterval(pruneSupportSessions, PRUNE_MS).unref();
    this.#scheduleConnect(FIRST_CONNECT_MS);
  }

  stop(): void {
    clearInterval(this.#pruneTimer);
    this.#pruneTimer = undefined;
    this.#disconnect()?.terminate();
  }

  /** Closes with a handshake, so that the notices sent just before still arrive, and then reconnects. */
  restart(): void {
    const socket = this.#disconnect();
    if (socket?.readyState === WebSocket.OPEN) {
      socket.close(1000, 'restart');
      setTimeout(() => socket.terminate(), GRACEFUL_CLOSE_MS).unref();
    } else {
      socket?.terminate();
    }
    this.#failures = 0;
    this.#scheduleConnect(RESTART_DELAY_MS);
  }

  notifyEnded(sid: string, by: EndReason): void {
    void this.#send({ t: 'ended', sid, by });
  }

  /** Lets go of the socket, whose further events are ignored, and gives it to the caller to close. */
  #disconnect(): WebSocket | undefined {
    const socket = this.#socket;
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    this.#socket = undefined;
    this.#requests.abortAll();
    return socket;
  }

  #scheduleConnect(delayMs: number): void {
    if (!this.#pruneTimer) return;
    this.#retryTimer ??= setTimeout(() => {
      this.#retryTimer = undefined;
      this.#connect();
    }, delayMs).unref();
  }

  #retryLater(error?: string): void {
    if (error) this.#lastError = error.slice(0, MAX_ERROR_LENGTH);
    this.#failures += 1;
    this.#scheduleConnect(backoffMs({ firstMs: RECONNECT_MIN_MS, maxMs: RECONNECT_MAX_MS }, this.#failures));
  }

  #connect(): void {
    if (this.#socket) return;
    try {
      if (!isDatabaseOpen() || isDatabaseAccessClosed()) throw new Error('database not ready');
      const target = currentTarget();
      if (target) this.#socket = this.#open(target);
      else this.#scheduleConnect(RECONNECT_MAX_MS);
    } catch (error) {
      this.#retryLater(errorMessage(error));
    }
  }

  #open({ kind, url, headers }: Target): WebSocket {
    const socket = new WebSocket(url, {
      headers,
      maxPayload: MAX_FRAME_BYTES,
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
      perMessageDeflate: false,
    });
    // Nothing that the remote side sends may throw out of a listener.
    const handle = (event: () => void) => {
      try {
        if (socket === this.#socket) event();
      } catch (error) {
        log.error('[SupportRemote] Tunnel event failed:', errorMessage(error));
      }
    };
    socket.on('open', () => handle(() => this.#greet()));
    socket.on('message', (data) => handle(() => this.#receive(fieldsOf(parseJson(data.toString())))));
    socket.on('unexpected-response', (_, { statusCode }) => handle(() => this.#refused(kind, statusCode)));
    socket.on('error', (error) => handle(() => this.#lost(error.message)));
    socket.on('close', () => handle(() => this.#lost()));
    return socket;
  }

  #greet(): void {
    this.#lastError = null;
    this.#failures = 0;
    void this.#send({
      t: 'hello',
      name: settingOr('business_name', ''),
      version: envText('npm_package_version') ?? '',
    });
  }

  #refused(kind: Target['kind'], status: number | undefined): void {
    this.#lost(`Pellic cloud answered ${status}`);
    if (kind === 'desktop' && (status === 401 || status === 403)) writeDevice(null);
  }

  #lost(error?: string): void {
    this.#disconnect()?.terminate();
    this.#retryLater(error);
  }

  #receive(frame: Fields): void {
    const { t, sid } = frame;
    if (t === 'req') this.#requests.replay(frame);
    if (t === 'abort') this.#requests.abort(toText(frame.id));
    if (t === 'close') closeSupportSession(toText(sid));
    if (t === 'open') {
      const result = openSupportSession(toText(sid), toText(frame.staff ?? ''), toText(frame.expires_at ?? ''));
      void this.#send(result.ok ? { t: 'opened', sid } : { t: 'open_failed', sid, error: result.error });
    }
  }
}

/** Null while there is nothing to connect to. Offline mode is tested here only: it does not close an open tunnel. */
function currentTarget(): Target | null {
  const channel = resolveRemoteChannel();
  if (!channel || !remoteAccessEnabled() || isOfflineMode()) return null;
  if (channel.kind === 'hosted') return channel;
  const device = readDevice();
  if (!device) return null;
  return {
    kind: 'desktop',
    url: webSocketUrl('/api/support-remote/tunnel', channel.base),
    headers: deviceHeaders(device),
  };
}

export const supportRemote = new SupportRemoteClient();
