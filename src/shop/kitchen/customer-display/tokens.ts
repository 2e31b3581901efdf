/** The credentials of the guests' order boards. A token opens the feed and nothing else; only its digest is stored. */
import { randomBytes, randomUUID } from 'node:crypto';
import type { CustomerDisplayTokenRow } from '../../../db/rows/staff.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { sha256Hex } from '../../../platform/digest.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { trimmedText } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';

const TOKEN_PREFIX = 'cdt_';
const MAX_LABEL_LENGTH = 60;
const MAX_ACTIVE_TOKENS = 20;
const LAST_SEEN_THROTTLE_MS = MINUTE_MS;

type DisplayTokenRecord = Pick<CustomerDisplayTokenRow, 'id' | 'label' | 'created_at' | 'last_seen_at'>;

/** When each token's use was last written. */
const lastSeenWrites = new Map<string, number>();

export function listDisplayTokens(): DisplayTokenRecord[] {
  return sql<DisplayTokenRecord>(
    `SELECT id, label, created_at, last_seen_at FROM customer_display_tokens
     WHERE revoked_at IS NULL ORDER BY created_at DESC, rowid DESC`,
  ).all();
}

/** The only time that the token itself is ever shown. */
export function createDisplayToken(sentLabel: unknown, createdBy: string): DisplayTokenRecord & { token: string } {
  const label =
    normalizeTokenLabel(sentLabel) ?? refuse(400, `A label of 1-${MAX_LABEL_LENGTH} characters is required`);
  if (listDisplayTokens().length >= MAX_ACTIVE_TOKENS) refuse(409, 'customer_display_token_limit');

  const token = TOKEN_PREFIX + randomBytes(32).toString('hex');
  const record = { id: randomUUID(), label, created_at: now(), last_seen_at: null };
  insertRow<CustomerDisplayTokenRow>('customer_display_tokens', {
    ...record,
    token_hash: sha256Hex(token),
    created_by: createdBy,
  });
  return { ...record, token };
}

export function revokeDisplayToken(id: string): void {
  lastSeenWrites.delete(id);
  const revocation = sql('UPDATE customer_display_tokens SET revoked_at = ? WHERE id = ? AND revoked_at IS NULL');
  if (revocation.run(now(), id).changes === 0) refuse(404, 'Display token not found');
}

/** The id of the active token with this text. */
export function verifyDisplayToken(token: string): string | null {
  if (!token.startsWith(TOKEN_PREFIX)) return null;
  const lookup = sqlValue<string>('SELECT id FROM customer_display_tokens WHERE token_hash = ? AND revoked_at IS NULL');
  return lookup.get(sha256Hex(token)) ?? null;
}

/** A board asks every few seconds, which must not become a write every few seconds. */
export function touchDisplayToken(id: string): void {
  const written = lastSeenWrites.get(id);
  if (written !== undefined && Date.now() - written < LAST_SEEN_THROTTLE_MS) return;
  lastSeenWrites.set(id, Date.now());
  updateRow<CustomerDisplayTokenRow>('customer_display_tokens', id, { last_seen_at: now() });
}

function normalizeTokenLabel(value: unknown): string | null {
  const label = trimmedText(value);
  return label && label.length <= MAX_LABEL_LENGTH ? label : null;
}
