/** The library's credential folder. Writes and wipes form one chain, so it is never written, wiped and read at once. */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { host } from '../../platform/host.ts';
import { fieldsOf, parseJson, trimmedText } from '../../rules/fields.ts';
import { phoneOfAddress } from './addresses.ts';
import type { CredentialStore, Socket } from './client.ts';
import { logFailure } from './log.ts';
import { isActiveSocket } from './state.ts';
import { trackWhatsAppWork } from './work.ts';

let folderTail: Promise<unknown> = Promise.resolve();
let pendingWipes = 0;

export function getAuthDir(): string {
  return join(host().dataDir, 'whatsapp-auth');
}

function credentialsFile(): string {
  return join(getAuthDir(), 'creds.json');
}

export function ensureAuthDir(): void {
  mkdirSync(getAuthDir(), { recursive: true, mode: 0o700 });
}

/** Credentials that are about to be wiped do not count. */
export function hasCredentials(): boolean {
  return pendingWipes === 0 && existsSync(credentialsFile());
}

/** The library writes `me` as soon as a pairing code is asked for, and `account` only when a pairing succeeds. */
export function readLinkedPhone(): string | null {
  if (!hasCredentials()) return null;
  try {
    const { me, account } = fieldsOf(parseJson(readFileSync(credentialsFile(), 'utf8')));
    const id = trimmedText(fieldsOf(me).id);
    return id && account ? phoneOfAddress(id) : null;
  } catch {
    return null;
  }
}

/**
 * A queued write is carried out even if the socket has closed by its turn, as WhatsApp closes it right after a pairing. A
 * wipe that was asked for meanwhile follows it.
 */
export function queueCredentialWrite(socket: Socket, store: CredentialStore): void {
  if (isActiveSocket(socket)) enqueue('credentials_save_failed', () => store.save());
}

/** Unpairs the till: the next start begins a new pairing. */
export function scheduleAuthWipe(): void {
  pendingWipes += 1;
  enqueue('auth_cleanup_failed', () =>
    rm(getAuthDir(), { recursive: true, force: true }).finally(() => {
      pendingWipes -= 1;
    }),
  );
}

export function whenAuthDirIdle(): Promise<unknown> {
  return folderTail;
}

function enqueue(failureEvent: string, change: () => Promise<void>): void {
  folderTail = trackWhatsAppWork(
    folderTail.then(change).catch((error: unknown) => logFailure('warn', failureEvent, error)),
  );
}
