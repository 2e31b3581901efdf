import { withTxn } from '../../db/connection.ts';
import type { ExpenseMutationRow } from '../../db/rows/cash.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { type Fields, fieldsOf, toText } from '../../rules/fields.ts';
import { canonicalizeRequest, INVALID_IDEMPOTENCY_KEY, isIdempotencyKey } from '../../rules/idempotency-keys.ts';
import { badRequest, conflict } from './refusals.ts';

/** Who writes, and under which key. Without a key every call writes. */
export interface Author {
  readonly actorUserId: string;
  readonly idempotencyKey?: string | null;
}

/** What identifies a request, beside its author's key. */
interface Mutation {
  readonly operation: string;
  /** Empty for a creation. */
  readonly resourceId: string;
  readonly fields: Fields;
}

interface Reply<Body> {
  status: number;
  body: Body;
}

export interface MutationOutcome<Body> extends Reply<Body> {
  replayed: boolean;
}

export function normalizeIdempotencyKey(value: unknown): string | null {
  const key = toText(value ?? '').trim();
  if (!key) return null;
  if (!isIdempotencyKey(key)) {
    throw badRequest(INVALID_IDEMPOTENCY_KEY, 'invalid_idempotency_key');
  }
  return key;
}

/** Stored receipts of both expenses and purchases hold this hash, so its input must never change. */
export function expenseRequestHash(operation: string, resourceId: string, fields: object): string {
  return sha256Hex(canonicalizeRequest({ operation, resource_id: resourceId, fields }));
}

/** Runs a write in one transaction with its receipt, or gives the first answer again when the key has one. */
export function runExpenseMutation<Body>(
  { actorUserId, idempotencyKey }: Author,
  mutation: Mutation,
  work: () => Reply<Body>,
): MutationOutcome<Body> {
  return withTxn(() => {
    if (!idempotencyKey) return { ...work(), replayed: false };

    const receipt = sql<ExpenseMutationRow>(
      'SELECT * FROM expense_mutations WHERE actor_user_id = ? AND idempotency_key = ?',
    ).get(actorUserId, idempotencyKey);
    if (receipt) return { ...replay<Body>(receipt, mutation), replayed: true };

    const reply = work();
    insertRow<ExpenseMutationRow>('expense_mutations', {
      actor_user_id: actorUserId,
      idempotency_key: idempotencyKey,
      operation: mutation.operation,
      resource_id: mutation.resourceId,
      request_hash: hashOf(mutation, reply.body),
      response_json: JSON.stringify(reply),
      created_at: now(),
    });
    return { ...reply, replayed: false };
  });
}

function replay<Body>(receipt: ExpenseMutationRow, mutation: Mutation): Reply<Body> {
  const reply: Reply<Body> = JSON.parse(receipt.response_json);
  const same =
    receipt.operation === mutation.operation &&
    receipt.resource_id === mutation.resourceId &&
    receipt.request_hash === hashOf(mutation, reply.body);
  if (!same) throw conflict('Idempotency-Key was already used for a different expense request', 'idempotency_conflict');
  return reply;
}

/** Naming no currency and naming the one that the expense received are the same request. */
function hashOf({ operation, resourceId, fields }: Mutation, body: unknown): string {
  const { currency_code } = fieldsOf(fieldsOf(body).expense);
  const completed = fields.currency_code === null && currency_code ? { ...fields, currency_code } : fields;
  return expenseRequestHash(operation, resourceId, completed);
}
