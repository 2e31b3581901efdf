import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { fieldsOf, isList, parseJson, toNumber } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { currentConnection, withTxn } from '../connection.ts';
import { sql } from '../sql.ts';
import { now } from '../timestamps.ts';

interface DamagedBill {
  id: number;
  payment_details: string;
  paid_amount: number | null;
}

/** 0.02 inclusive, plus a tiny margin because 10.02 − 10 is not exactly 0.02 in floating point. */
const PAID_AMOUNT_TOLERANCE = 0.02 + 1e-9;

/**
 * Older builds stored a bill's payments as objects without the brackets of a list, and often wrote one twice. A record
 * is rewritten only where the paid amount proves which reading is right. Never throws.
 */
export function autoRepairPaymentDetails(): void {
  try {
    const db = currentConnection();
    const repairs = sql<DamagedBill>(
      `SELECT id, payment_details, paid_amount FROM bills
       WHERE typeof(payment_details) = 'text' AND payment_details <> '' AND NOT json_valid(payment_details)`,
      db,
    )
      .all()
      .flatMap((bill) => {
        const payments = recoverPayments(bill);
        return payments ? [{ id: bill.id, details: JSON.stringify(payments) }] : [];
      });
    if (repairs.length === 0) return;

    const rewrite = sql('UPDATE bills SET payment_details = ?, updated_at = ? WHERE id = ?', db);
    withTxn(() => {
      for (const { id, details } of repairs) rewrite.run(details, now(), id);
    });
    log.info(`[DB] auto-repaired payment_details on ${repairs.length} bill(s)`);
  } catch (error) {
    log.error('[DB] autoRepairPaymentDetails failed:', errorMessage(error));
  }
}

function recoverPayments({ payment_details, paid_amount }: DamagedBill): unknown[] | undefined {
  if (parseJson(payment_details) !== undefined) return undefined;
  const payments = parseJson(`[${payment_details.replace(/\}\s*,\s*\{/g, '},{')}]`);
  if (!isList(payments)) return undefined;
  const withoutRepeats = payments.filter(
    (payment, index) => index === 0 || !isSamePayment(payment, payments[index - 1]),
  );
  return [withoutRepeats, payments].find(
    (list) => Math.abs(totalOf(list) - (paid_amount ?? 0)) <= PAID_AMOUNT_TOLERANCE,
  );
}

function isSamePayment(one: unknown, other: unknown): boolean {
  return ['method', 'amount', 'timestamp'].every((field) => fieldsOf(one)[field] === fieldsOf(other)[field]);
}

function totalOf(payments: unknown[]): number {
  return sumOf(payments, (payment) => toNumber(fieldsOf(payment).amount) || 0);
}
