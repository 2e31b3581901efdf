/** All that the service knows of the WhatsApp Web client library. `baileys.ts` is the one implementation. */
import type { WAMessage, WAMessageContent, WAMessageUpdate, WAVersion } from 'baileys';
import { seam } from '../../platform/seam.ts';
import { fieldsOf } from '../../rules/fields.ts';

export type WebVersion = WAVersion;
export type MessageContent = WAMessageContent;
export type IncomingMessage = Pick<WAMessage, 'key' | 'message'>;
export type StatusUpdate = WAMessageUpdate;
export type OutgoingContent = { text: string } | { image: Buffer; caption: string };

export interface ConnectionUpdate {
  qr?: string;
  connection?: 'open' | 'connecting' | 'close';
  lastDisconnect?: { error?: unknown };
}

export interface SocketHandlers {
  connection(update: ConnectionUpdate): void;
  credentials(): void;
  /** These two may get a last batch while the socket closes. */
  messages(messages: IncomingMessage[]): void;
  statuses(updates: StatusUpdate[]): void;
  lidMapping(mapping: { lid?: string; pn?: string }): void;
}

export interface Socket {
  listen(handlers: SocketHandlers): void;
  accountId(): string | undefined;
  /** Empty for a number without an account; undefined when WhatsApp did not answer in time. */
  onWhatsApp(address: string): Promise<{ exists: boolean; jid: string }[] | undefined>;
  phoneOfLid(address: string): Promise<string | null>;
  subscribeToPresence(address: string): Promise<void>;
  sendPresence(presence: 'composing' | 'paused', address: string): Promise<void>;
  send(address: string, content: OutgoingContent): Promise<IncomingMessage | undefined>;
  requestPairingCode(digits: string): Promise<string>;
  /** Neither of these two ever fails, and ending twice is harmless. */
  logOut(): void;
  end(): void;
}

type LogMethod = (context: unknown, message?: string) => void;

export interface ClientLogger extends Record<'trace' | 'debug' | 'info' | 'warn' | 'error' | 'fatal', LogMethod> {
  level: string;
  child(): ClientLogger;
}

export interface SocketOptions {
  /** Without one the library uses the version that it was built with. */
  version: WebVersion | undefined;
  logger: ClientLogger;
  /** For a phone that asks for a message again. */
  findSentMessage(id: string): MessageContent | undefined;
}

export interface CredentialStore {
  save(): Promise<void>;
  createSocket(options: SocketOptions): Socket;
}

export interface ClientLibrary {
  latestVersion(signal: AbortSignal): Promise<WebVersion>;
  openCredentialStore(folder: string): Promise<CredentialStore>;
}

export const clientLibraryLoader = seam<() => Promise<ClientLibrary>>('the WhatsApp client library');

export function loadClientLibrary(): Promise<ClientLibrary> {
  return clientLibraryLoader.get()();
}

/** The HTTP status that the library attaches to its errors. */
export function statusCodeOf(error: unknown): number | undefined {
  const { statusCode } = fieldsOf(fieldsOf(error).output);
  return typeof statusCode === 'number' ? statusCode : undefined;
}

/** Why a call failed. A query that WhatsApp refused has the status 500 whatever the reason, and its code in `data`. */
export function refusalCodeOf(error: unknown): number | undefined {
  const { data } = fieldsOf(error);
  return typeof data === 'number' ? data : statusCodeOf(error);
}
