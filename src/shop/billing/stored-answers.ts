/** The first answer to each payment and refund with an idempotency key, kept forever so that no retry moves money. */
import type { PaymentIdempotencyRow, RefundIdempotencyRow } from '../../db/rows/billing.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isRecord, parseJson } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';

export interface KeyedRequest {
  readonly kind: 'payment' | 'refund';
  readonly userId: string;
  readonly key: string;
  readonly billId: string;
  readonly hash: string;
}

/** Payments stored before keys were kept for each user belong to "legacy", and count for everyone. */
export function findStoredAnswer(request: KeyedRequest | null): Fields | undefined {
  if (!request) return undefined;
  const stored = sql<Pick<KeyedRequest, 'billId' | 'hash'> & { response_json: string }>(
    `SELECT bill_id AS billId, request_hash AS hash, response_json FROM ${request.kind}_idempotency
     WHERE user_id IN (@userId, 'legacy') AND idempotency_key = @key ORDER BY user_id = @userId DESC LIMIT 1`,
  ).get(request);
  if (!stored) return undefined;
  assertSameRequest(request, stored);
  const answer = parseJson(stored.response_json);
  if (!isRecord(answer)) throw new Error(`Stored ${request.kind} response is invalid`);
  return answer;
}

export function assertSameRequest(request: KeyedRequest, first: Pick<KeyedRequest, 'billId' | 'hash'>): void {
  if (first.billId === request.billId && first.hash === request.hash) return;
  const message = `Idempotency-Key was already used for a different ${request.kind} request`;
  refuse(409, message, {}, { displayCode: 'idempotency_conflict' });
}

/** Call it in the transaction of the write, so that the answer exists exactly when the money has moved. */
export function storeAnswer(request: KeyedRequest | null, answer: object): void {
  if (!request) return;
  insertRow<PaymentIdempotencyRow | RefundIdempotencyRow>(`${request.kind}_idempotency`, {
    user_id: request.userId,
    idempotency_key: request.key,
    bill_id: request.billId,
    request_hash: request.hash,
    response_json: JSON.stringify(answer),
    created_at: now(),
  });
}
