/**
 * A scripted WhatsApp in place of the client library, and timers that a test fires itself. Its errors, statuses and
 * look-ups have the forms that the real library gives in `wire.test.ts`.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';
import type { WhatsappMessageRow } from '../../src/db/rows/outboxes.ts';
import { sql } from '../../src/db/sql.ts';
import {
  type ClientLibrary,
  clientLibraryLoader,
  type OutgoingContent,
  type Socket,
  type SocketHandlers,
  type SocketOptions,
} from '../../src/links/whatsapp/client.ts';
import { hasCredentials } from '../../src/links/whatsapp/credentials.ts';
import { disable } from '../../src/links/whatsapp/linking.ts';
import { service } from '../../src/links/whatsapp/state.ts';
import { timing } from '../../src/links/whatsapp/timing.ts';
import { waitForWhatsAppWork } from '../../src/links/whatsapp/work.ts';
import { clock } from '../support/clock.ts';
import type { Shop } from '../support/shop.ts';

export const STORE_PHONE = '+12125550100';
export const AIDA = '+12125550101';
export const BEK = '+12125550102';

/** The reconnect, the patience of the shutdown and for a QR code, and the cooldown and sweep. None passes by itself. */
const LONG_TIMERS = [5000, 10_000, 20_000, 300_000];

export const chatOf = (phone: string) => `${phone.slice(1)}@s.whatsapp.net`;
const libraryError = (message: string, statusCode: number, data: unknown = null) =>
  Object.assign(new Error(message), { output: { statusCode }, data });
/** What a call throws when WhatsApp refuses one of its queries. */
export const refusedQuery = (code: number) => libraryError(`refused with ${code}`, 500, code);

/** Completes when the service has nothing left to do. */
export const idle = waitForWhatsAppWork;

export function storedMessages(direction = 'outbound'): WhatsappMessageRow[] {
  return sql<WhatsappMessageRow>('SELECT * FROM whatsapp_messages WHERE direction = ? ORDER BY id').all(direction);
}

class ScriptedSocket implements Socket {
  handlers!: SocketHandlers;
  ended = false;
  loggedOut = false;

  constructor(
    private readonly network: WhatsApp,
    readonly options: SocketOptions,
  ) {}

  /** Like WhatsApp, offers a QR code to a device that is not linked. */
  listen(handlers: SocketHandlers) {
    this.handlers = handlers;
    if (!hasCredentials()) setImmediate(() => handlers.connection({ qr: 'first-code' }));
  }
  accountId = () => `${STORE_PHONE.slice(1)}:7@s.whatsapp.net`;
  async onWhatsApp(dialled: string) {
    const jid = this.network.accounts.get(dialled);
    return jid === null ? [] : [{ jid: jid ?? dialled, exists: true }];
  }
  phoneOfLid = async (lid: string) => this.network.lids.get(lid)?.replace('@', ':0@') ?? null;
  subscribeToPresence = async () => {};
  sendPresence = async () => {};
  requestPairingCode = async (digits: string) => `CODE-${digits}`;
  async send(address: string, content: OutgoingContent) {
    await this.network.beforeSend();
    const text = 'text' in content ? content.text : content.caption;
    const number = this.network.sent.push({ to: `+${address.split('@')[0]}`, text, hasImage: 'image' in content });
    await this.network.beforeSendReturns(`sent-${number}`);
    return { key: { id: `sent-${number}` }, message: { conversation: text } };
  }
  logOut() {
    this.loggedOut = true;
  }
  end() {
    if (this.ended) return;
    this.ended = true;
    this.handlers?.connection({ connection: 'close' });
  }
}

class WhatsApp {
  sockets: ScriptedSocket[] = [];
  sent: { to: string; text: string; hasImage: boolean }[] = [];
  /** The account's address where it is not the dialled one, and null where there is no account. */
  accounts = new Map<string, string | null>();
  /** The addresses behind the LIDs that the library knows. */
  lids = new Map<string, string>();
  beforeSend: () => unknown = () => {};
  /** The message has gone out, but the service does not have its id yet. */
  beforeSendReturns: (id: string) => unknown = () => {};
  /** Every wait that was asked for, in milliseconds. */
  waits: number[] = [];
  /** Waits of these lengths stand until they are fired; the others pass at once and move the clock. */
  held = [...LONG_TIMERS];
  timers = new Set<{ ms: number; action: () => void }>();

  constructor(private readonly shop: Shop) {}

  readonly library = (): ClientLibrary => ({
    latestVersion: async () => [2, 3000, 42],
    openCredentialStore: async (folder) => ({
      save: () =>
        writeFile(join(folder, 'creds.json'), JSON.stringify({ me: { id: this.socket.accountId() }, account: {} })),
      createSocket: (options) => {
        this.sockets.push(new ScriptedSocket(this, options));
        return this.socket;
      },
    }),
  });

  get socket(): ScriptedSocket {
    const socket = this.sockets.at(-1);
    if (!socket) throw new Error('No socket has been made');
    return socket;
  }

  async link(): Promise<void> {
    await this.shop.owner.post('/api/whatsapp/enable').ok();
    await this.shop.owner.post('/api/whatsapp/connect', { method: 'qr' }).ok();
    this.socket.handlers.credentials();
    this.socket.handlers.connection({ connection: 'open' });
    await idle();
  }

  close(statusCode: number): void {
    this.socket.handlers.connection({
      connection: 'close',
      lastDisconnect: { error: libraryError('Connection Failure', statusCode) },
    });
  }

  receive(phone: string, text: string): void {
    this.socket.handlers.messages([{ key: { remoteJid: chatOf(phone), id: 'in' }, message: { conversation: text } }]);
  }

  acknowledge(id: string, status: 2 | 3 | 4): Promise<void> {
    this.socket.handlers.statuses([{ key: { id }, update: { status } }]);
    return idle();
  }

  reject(id: string, code: string): void {
    this.socket.handlers.statuses([{ key: { id }, update: { status: 0, messageStubParameters: [code] } }]);
  }

  automate(...rules: object[]) {
    return this.shop.owner
      .put('/api/whatsapp/automation', { rules: rules.map((rule) => ({ enabled: true, ...rule })) })
      .ok();
  }

  after(ms: number, action: () => void) {
    const timer = { ms, action };
    this.timers.add(timer);
    this.waits.push(ms);
    if (!this.held.includes(ms)) setImmediate(() => this.timers.has(timer) && this.fire(ms));
    return () => void this.timers.delete(timer);
  }

  whenWaiting(ms: number): Promise<unknown> {
    return vi.waitUntil(() => [...this.timers].some((timer) => timer.ms === ms), { timeout: 20_000, interval: 5 });
  }

  fire(ms: number): void {
    clock.advance({ seconds: ms / 1000 });
    for (const timer of [...this.timers]) if (timer.ms === ms && this.timers.delete(timer)) timer.action();
  }
}

export function useWhatsApp(shop: Shop): WhatsApp {
  const network = new WhatsApp(shop);
  beforeEach(() => {
    const { library: _library, ...fresh } = new WhatsApp(shop);
    Object.assign(network, fresh);
    clientLibraryLoader.provide(async () => network.library());
    timing.provide({ after: (ms, action) => network.after(ms, action), random: () => 0 });
  });
  afterEach(async () => {
    disable();
    await idle();
    Object.assign(service, { shuttingDown: false, cancellation: new AbortController() });
    const { lastSendByPhone, recentBodies, lidToPhoneMap, unmatchedStatuses } = service;
    for (const memory of [lastSendByPhone, recentBodies, lidToPhoneMap, unmatchedStatuses]) memory.clear();
  });
  return network;
}
