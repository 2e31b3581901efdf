/** Folds a custom payment method into another, or into the built-in card, with all that was paid by it. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow, PaymentMethodMergeRow } from '../../db/rows/billing.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isList, isRecord, parseJson, toNumber } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { announceMethodChange, billsWithCustomPayments, customMethodKey, requireMethod } from './payment-methods.ts';

/**
 * A merge is one transaction: both methods are looked up, transaction references move to the
 * target, payments inside the bills' JSON are rewritten, the merge is logged and the source method
 * is deleted. The log keeps the names of both methods, because the source row is gone afterwards.
 * `listMerges` reads that log, newest first, up to this many entries.
 */
const HISTORY_LENGTH = 30;

interface MergeTarget {
  readonly name: string;
  /** Absent for the built-in card. */
  readonly id?: number;
}

export function listMerges(): PaymentMethodMergeRow[] {
  return sql<PaymentMethodMergeRow>('SELECT * FROM payment_method_merges ORDER BY merged_at DESC, id DESC LIMIT ?').all(
    HISTORY_LENGTH,
  );
}

export function mergeMethod(sourceId: number, { target_type, target_id }: Fields) {
  // Undefined stands for the built-in card from here on. An unreadable target id becomes a
  // non-integer and is refused below.
  const targetId = target_type === 'card' ? undefined : toNumber(target_id);
  if (!Number.isInteger(sourceId) || (targetId !== undefined && !Number.isInteger(targetId)) || targetId === sourceId) {
    refuse(400, 'Choose a different merge target');
  }
  return withTxn(() => {
    const source = requireMethod(sourceId);
    const target: MergeTarget = targetId === undefined ? { name: 'Card' } : requireMethod(targetId);
    // Runs before the payments are rewritten, so a shared reference stops the merge early.
    moveReferences(customMethodKey(sourceId), targetId === undefined ? 'card' : customMethodKey(targetId));
    const merge = {
      source_name: source.name,
      target_name: target.name,
      affected_payments: rewritePayments(sourceId, target),
    };
    insertRow<PaymentMethodMergeRow>('payment_method_merges', { ...merge, merged_at: now() });
    sql('DELETE FROM payment_methods WHERE id = ?').run(sourceId);
    announceMethodChange('merged');
    return merge;
  });
}

function moveReferences(from: string, to: string): void {
  // Finds a transaction id recorded under both methods. After the move, its two rows would have
  // the same method and reference.
  const shared = sqlValue<1>(
    `SELECT 1 FROM payment_transaction_refs source JOIN payment_transaction_refs target USING (transaction_id)
     WHERE source.method = ? AND target.method = ?`,
  );
  if (shared.get(from, to)) {
    refuse(409, 'The methods contain the same transaction reference and cannot be merged automatically');
  }
  sql('UPDATE payment_transaction_refs SET method = ? WHERE method = ?').run(to, from);
}

/** Gives the number of payments rewritten. A bill that holds a single object keeps that shape. */
function rewritePayments(sourceId: number, target: MergeTarget): number {
  let count = 0;
  for (const bill of billsWithCustomPayments().all()) {
    const stored = parseJson(bill.payment_details);
    // The filters keep the same objects that `stored` holds, so changing an entry changes
    // `stored`, and the bill's other payments are written back with it.
    const entries = (isList(stored) ? stored : [stored])
      .filter(isRecord)
      .filter(({ payment_method_id }) => toNumber(payment_method_id) === sourceId);
    if (entries.length === 0) continue;
    // For the card the id is undefined, and `JSON.stringify` leaves such a key out: a payment with
    // `payment_method_id` 7 ends up with the method "Card" and no id.
    for (const entry of entries) Object.assign(entry, { method: target.name, payment_method_id: target.id });
    updateRow<BillRow>('bills', bill.id, { payment_details: JSON.stringify(stored), updated_at: now() });
    count += entries.length;
  }
  return count;
}
