import { on, once } from 'node:events';
import { onTestFinished } from 'vitest';
import { type ClientOptions, WebSocket } from 'ws';
import type { Client, Json } from './client.ts';

type KitchenListener = 'server' | 'kds';

/** A register in this process or in another. */
interface Register {
  readonly ports: Readonly<Record<KitchenListener, number>>;
}

/** A kitchen screen on a real WebSocket. It is closed when the test ends. */
export class KitchenScreen {
  readonly socket: WebSocket;
  readonly closed: Promise<{ code: number; reason: string }>;
  private readonly frames: AsyncIterator<Json>;

  constructor(register: Register, listener: KitchenListener = 'kds', options?: ClientOptions) {
    this.socket = new WebSocket(`ws://127.0.0.1:${register.ports[listener]}/kds`, options);
    this.frames = on(this.socket, 'message', { close: ['close'] });
    this.closed = once(this.socket, 'close').then(([code, reason]) => ({ code, reason: String(reason) }));
    onTestFinished(async () => {
      this.socket.close();
      await this.closed;
    });
  }

  send(message: unknown): void {
    this.socket.send(JSON.stringify(message));
  }

  /** The next message; undefined once the socket has closed. */
  async next(): Promise<Json> {
    const { done, value } = await this.frames.next();
    return done ? undefined : JSON.parse(String(value[0]));
  }

  /** Everything that the register has sent so far and that has not been read. Needs a signed-in screen. */
  async received(): Promise<Json[]> {
    this.send({ type: 'ping' });
    const messages = [];
    for (let next = await this.next(); next && next.type !== 'pong'; next = await this.next()) messages.push(next);
    return messages;
  }
}

/** A screen that has been greeted and has not signed in. */
export async function connectScreen(...target: ConstructorParameters<typeof KitchenScreen>): Promise<KitchenScreen> {
  const screen = new KitchenScreen(...target);
  await expectMessage(screen, 'connected');
  return screen;
}

/** A signed-in screen, with the user and the first board that it was sent. */
export async function openScreen(
  register: Register,
  staff: Client,
  listener?: KitchenListener,
  options?: ClientOptions,
) {
  const screen = await connectScreen(register, listener, options);
  screen.send({ type: 'auth', token: await staff.token() });
  const { user } = await expectMessage(screen, 'auth_success');
  return Object.assign(screen, { user, firstBoard: await expectMessage(screen, 'initial_data') });
}

async function expectMessage(screen: KitchenScreen, type: string): Promise<Json> {
  const message = await screen.next();
  if (message?.type !== type) throw new Error(`Expected ${type}, got ${JSON.stringify(message)}`);
  return message;
}
