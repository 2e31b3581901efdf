import type { IncomingMessage, RequestListener, Server, ServerResponse } from 'node:http';
import { Socket } from 'node:net';
import { SHUTDOWN_TIMEOUT_MS, withShutdownTimeout } from '../../platform/shutdown-timeout.ts';

/** Browsers and tills wait for an answer before they use its connection again, so only a flood has more than a few. */
const MAX_UNANSWERED = 10;

/** A request counts as running until its answer is out and all the work registered for it has settled. */
class TrackedRequest {
  readonly work = new Set<Promise<unknown>>();
  /** Node makes the signal itself only when it is first asked for, which few requests do. */
  readonly controller = new AbortController();
  private released = false;

  constructor(private readonly running: Set<TrackedRequest>) {
    running.add(this);
  }

  add(work: Promise<unknown>): void {
    const settled = () => {
      this.work.delete(work);
      this.leaveWhenIdle();
    };
    this.work.add(work);
    // A guard may have waited for something while the client hung up.
    this.running.add(this);
    work.then(settled, settled);
  }

  release(): void {
    this.released = true;
    this.leaveWhenIdle();
  }

  private leaveWhenIdle(): void {
    if (this.released && this.work.size === 0) this.running.delete(this);
  }
}

/** The running requests of one listener. */
export class RequestTracking {
  private readonly running = new Set<TrackedRequest>();
  /** The open connections, each with its unanswered requests. */
  private readonly connections = new Map<Socket, Set<ServerResponse>>();
  private closing = false;

  constructor(server: Server, app: RequestListener) {
    server.on('connection', (socket: Socket) => {
      const unanswered = new Set<ServerResponse>();
      this.connections.set(socket, unanswered);
      socket.once('close', () => {
        this.connections.delete(socket);
        // Node closes only the answer whose turn it was. Whatever waits for the end of the others would wait for ever.
        for (const res of unanswered) if (!res.socket) res.assignSocket(new Socket().destroy());
      });
    });
    server.on('request', (req, res) => {
      if (!this.admits(req)) return;
      this.track(req, res);
      app(req, res);
    });
  }

  /** From now on a connection ends with its answer. A till that polls would otherwise keep the listener open. */
  beginClose(): void {
    this.closing = true;
    // Browsers open connections ahead of need, and Node does not count one as idle before its first request.
    for (const socket of this.connections.keys()) {
      if (socket.bytesRead === 0) socket.destroy();
    }
  }

  abort(): void {
    for (const { controller } of this.running) controller.abort();
  }

  /** Resolves once no request has work left, including work that is registered meanwhile. */
  async drained(): Promise<void> {
    for (let work = this.pendingWork(); work.length > 0; work = this.pendingWork()) await Promise.allSettled(work);
  }

  /** A closed listener stays known only while it has requests, which a close that timed out leaves behind. */
  forgetWhenIdle(): void {
    if (this.running.size === 0) listeners.delete(this);
  }

  get isClosing(): boolean {
    return this.closing;
  }

  private pendingWork(): Promise<unknown>[] {
    return [...this.running].flatMap(({ work }) => [...work]);
  }

  /** Cuts off a flood. Node 20 still hands on the requests that it had read from a connection before. */
  private admits({ socket }: IncomingMessage): boolean {
    const unanswered = this.connections.get(socket)?.size ?? 0;
    if (unanswered >= MAX_UNANSWERED) socket.destroy();
    return !socket.destroyed;
  }

  private track(req: IncomingMessage, res: ServerResponse): void {
    const request = new TrackedRequest(this.running);
    requests.set(req, request);
    const { socket } = req;
    const unanswered = this.connections.get(socket);
    unanswered?.add(res);
    res.once('close', () => {
      unanswered?.delete(res);
      request.release();
      if (this.closing) socket.destroySoon();
    });
  }
}

const listeners = new Set<RequestTracking>();
const requests = new WeakMap<IncomingMessage, TrackedRequest>();

/** Has the server's requests answered by the application, and tracks them, so that a shutdown can wait for them. */
export function answerAndTrackRequests(server: Server, app: RequestListener): RequestTracking {
  const tracking = new RequestTracking(server, app);
  listeners.add(tracking);
  return tracking;
}

/** Makes the shutdown wait for this work. The router does it for whatever a handler returns. */
export function trackHttpRequestWork<T>(req: IncomingMessage, work: Promise<T>): Promise<T> {
  requests.get(req)?.add(work);
  return work;
}

/** Fires when the shutdown begins. Hand it to any long outbound work of the request. */
export function getHttpRequestSignal(req: IncomingMessage): AbortSignal | undefined {
  return requests.get(req)?.controller.signal;
}

export function cancelHttpShutdownWork(): void {
  for (const listener of listeners) listener.abort();
}

/** Waits for the handlers that outlived their listener's close, so that none of them meets a closed database. */
export async function waitForHttpShutdownWork(timeoutMs = SHUTDOWN_TIMEOUT_MS): Promise<void> {
  const closing = [...listeners].filter((listener) => listener.isClosing);
  const abortAll = () => {
    for (const listener of closing) listener.abort();
  };
  const drained = Promise.all(closing.map((listener) => listener.drained()));
  await withShutdownTimeout(drained, 'HTTP handler cleanup', abortAll, timeoutMs);
  for (const listener of closing) listener.forgetWhenIdle();
}
