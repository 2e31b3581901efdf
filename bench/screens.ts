/*
 * Opens WebSocket connections one after another, signs each in and keeps them together as one
 * group. Signing in and catching up both rest on `ask`, which sends a message and waits for the
 * answer of a given type.
 */
import { once } from 'node:events';
import { WebSocket } from 'ws';

/** Kitchen screens on real sockets. They receive every board and read none. */
export class Screens {
  private constructor(private readonly sockets: readonly WebSocket[]) {}

  static async open(count: number, port: number, token: string | undefined): Promise<Screens> {
    const sockets = [];
    while (sockets.length < count) {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/kds`, { skipUTF8Validation: true });
      await once(socket, 'open');
      await ask(socket, { type: 'auth', token }, 'initial_data');
      sockets.push(socket);
    }
    return new Screens(sockets);
  }

  /** Resolves once every screen has received all that the register has sent so far. */
  async caughtUp(): Promise<void> {
    // A WebSocket keeps its messages in order, so the pong arrives behind every board sent before
    // it.
    await Promise.all(this.sockets.map((socket) => ask(socket, { type: 'ping' }, 'pong')));
  }

  close(): void {
    for (const socket of this.sockets) socket.terminate();
  }
}

function ask(socket: WebSocket, message: object, answerType: string): Promise<void> {
  // Only these first bytes are compared, which spares parsing whole boards. `type` must therefore
  // be the first key, without spaces.
  const opening = `{"type":"${answerType}"`;
  return new Promise((resolve, reject) => {
    const onClose = (code: number) => reject(new Error(`A kitchen screen was closed with code ${code}`));
    const onMessage = (frame: Buffer) => {
      if (frame.toString('utf8', 0, opening.length) !== opening) return;
      // Otherwise every `caughtUp` would leave two more listeners on the socket.
      socket.off('message', onMessage).off('close', onClose);
      resolve();
    };
    socket.on('message', onMessage).once('close', onClose).send(JSON.stringify(message));
  });
}
