/** The first answer to each keyed order write, kept so that a repeat changes nothing and gets the same answer. */
import type { OrderIdempotencyRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { type Fields, isRecord, parseJson } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';

export interface KeyedRequest {
  userId: string;
  key: string;
  hash: string;
}

/** The same content with its fields in another order is another request. */
export function requestHash(content: object): string {
  return sha256Hex(JSON.stringify(content));
}

/** Null without a key. */
export function keyedRequest(userId: string, key: string | null, content: object): KeyedRequest | null {
  return key === null ? null : { userId, key, hash: requestHash(content) };
}

/** Rows from before keys were kept for each user belong to "legacy", and count for everyone. */
export function getStoredOrderReplay(request: KeyedRequest | null): Fields | undefined {
  if (!request) return undefined;
  const stored = sql<Pick<OrderIdempotencyRow, 'request_hash' | 'response_json'>>(
    `SELECT request_hash, response_json FROM order_idempotency
     WHERE user_id IN (@userId, 'legacy') AND idempotency_key = @key ORDER BY user_id = @userId DESC LIMIT 1`,
  ).get(request);
  if (!stored) return undefined;
  if (stored.request_hash !== request.hash) {
    throw new Refusal(409, 'Idempotency-Key was already used for a different order request');
  }
  const answer = parseJson(stored.response_json);
  if (!isRecord(answer)) throw new Refusal(500, 'Stored order response is invalid');
  return answer;
}

/** Call it in the transaction of the write. A second call for one request replaces the answer. */
export function storeOrderReplay(request: KeyedRequest | null, answer: object): void {
  if (!request) return;
  sql(
    `INSERT INTO order_idempotency (user_id, idempotency_key, request_hash, response_json, created_at)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (user_id, idempotency_key) DO UPDATE SET response_json = excluded.response_json`,
  ).run(request.userId, request.key, request.hash, JSON.stringify(answer), now());
}
