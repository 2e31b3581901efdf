import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { secretsMatch } from '../../../platform/digest.ts';
import { log } from '../../../platform/log.ts';
import { HOUR_MS } from '../../../rules/durations.ts';
import { fieldsOf, toText } from '../../../rules/fields.ts';
import { findFirstActiveOwner } from '../../../shop/identity/accounts.ts';
import { signSessionToken } from '../../../shop/identity/session-tokens.ts';
import { signInClaims } from '../../../shop/identity/sessions.ts';
import { remoteAccessEnabled } from './access.ts';

const MAX_SESSION_MS = 2 * HOUR_MS;
const MAX_STAFF_LENGTH = 60;

const SUPPORT_SESSION_HEADER = 'x-pellic-support-session';
const SUPPORT_PROOF_HEADER = 'x-pellic-support-proof';

/** Known to this process alone, so a support token is worthless in any request but those that the tunnel replays. */
const PROOF = randomBytes(32).toString('hex');

export interface SupportSession {
  readonly sid: string;
  readonly staff: string;
  readonly startedAt: string;
  readonly expiresAt: string;
  /** The owner's rights, marked as support. It never leaves the process. */
  readonly token: string;
}

const sessions = new Map<string, SupportSession>();

/** One with more than a whole session left was opened before the clock was set back, and ends. */
function isLive({ expiresAt }: SupportSession): boolean {
  const left = Date.parse(expiresAt) - Date.now();
  return left > 0 && left <= MAX_SESSION_MS;
}

export function openSupportSession(
  sid: string,
  staffName: string,
  askedExpiry: string,
): { ok: true } | { ok: false; error: string } {
  if (!remoteAccessEnabled()) return { ok: false, error: 'remote access off' };
  if (!/^[0-9a-f-]{36}$/.test(sid)) return { ok: false, error: 'bad session' };
  const owner = findFirstActiveOwner();
  if (!owner) return { ok: false, error: 'the till has no owner account yet' };
  const start = Date.now();
  const end = Math.min(Date.parse(askedExpiry) || 0, start + MAX_SESSION_MS);
  if (end <= start) return { ok: false, error: 'session already over' };

  const staff = staffName.replace(/\s+/g, ' ').trim().slice(0, MAX_STAFF_LENGTH) || 'Pellic';
  const token = signSessionToken(
    { ...signInClaims(owner), tenantId: 1, support: { sid, staff } },
    Math.max(1, Math.floor((end - start) / 1000)),
  );
  const expiresAt = new Date(end).toISOString();
  sessions.set(sid, { sid, staff, startedAt: new Date(start).toISOString(), expiresAt, token });
  log.info(`[SupportRemote] Pellic support (${staff}) signed in until ${expiresAt}`);
  return { ok: true };
}

export function findLiveSupportSession(sid: unknown): SupportSession | undefined {
  const session = sessions.get(toText(sid));
  return session && isLive(session) ? session : undefined;
}

export function activeSupportSessions(): SupportSession[] {
  return [...sessions.values()].filter(isLive);
}

export function closeSupportSession(sid: string): void {
  sessions.delete(sid);
}

/** Returns the ids of the sessions that were closed. */
export function closeAllSupportSessions(): string[] {
  const ids = [...sessions.keys()];
  sessions.clear();
  return ids;
}

export function pruneSupportSessions(): void {
  for (const session of sessions.values()) if (!isLive(session)) sessions.delete(session.sid);
}

/** The headers that make a replayed request the session's. */
export function sessionHeaders({ sid, token }: SupportSession): Record<string, string> {
  return { authorization: `Bearer ${token}`, [SUPPORT_SESSION_HEADER]: sid, [SUPPORT_PROOF_HEADER]: PROOF };
}

/** Whether the token's support session is still open, and the till's own tunnel replayed this request. */
export function isLiveSupportRequest({ headers }: IncomingMessage, claims: { readonly support?: unknown }): boolean {
  const session = findLiveSupportSession(fieldsOf(claims.support).sid);
  const proof = headers[SUPPORT_PROOF_HEADER];
  if (!session || typeof proof !== 'string') return false;
  return secretsMatch(proof, PROOF) && headers[SUPPORT_SESSION_HEADER] === session.sid;
}
