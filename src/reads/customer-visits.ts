/** Finds customers by how often and when they came, which takes all the paid bills. The lists are of ids. */
import { sqlValue } from '../db/sql.ts';
import { LEDGER_BALANCE } from '../shop/customers/wallet.ts';

/** Conditions on `customers c`. */
export const IS_REACHABLE = "c.is_active = 1 AND c.phone != ''";
export const MAY_BE_WRITTEN_TO = `${IS_REACHABLE} AND c.phone NOT IN (SELECT phone_e164 FROM whatsapp_blocklist)`;

/** A bill belongs to its own customer, else to its order's. */
const PAID_BILLS = `(
  SELECT b.id, b.order_id, COALESCE(b.customer_id, o.customer_id) AS customer_id,
    COALESCE(b.paid_at, b.created_at) AS paid_at
  FROM bills b LEFT JOIN orders o ON o.id = b.order_id WHERE b.payment_status = 'paid')`;

const CUSTOMER_VISITS = `(
  SELECT customer_id, COUNT(DISTINCT order_id) AS visits, MAX(paid_at) AS last_visit
  FROM ${PAID_BILLS} WHERE customer_id IS NOT NULL GROUP BY customer_id)`;

/** Those who came, but not after this time, the latest visitor first. */
export function absentCustomers(lastVisitUntil: string): string[] {
  return sqlValue<string>(
    `SELECT c.id FROM ${CUSTOMER_VISITS} v JOIN customers c ON c.id = v.customer_id
     WHERE v.visits > 0 AND v.last_visit <= ? AND ${MAY_BE_WRITTEN_TO} ORDER BY v.last_visit DESC, c.id`,
  ).all(lastVisitUntil);
}

export interface CustomerFilter {
  readonly minVisits: number;
  readonly minPoints: number;
  /** Leaves out those who came later, and those who never came. */
  readonly lastVisitUntil: string | null;
}

/** The newest customer first. The bills and the ledger are read only for a filter that needs them. */
export function reachableCustomers(filter: CustomerFilter): string[] {
  return sqlValue<string>(
    `SELECT c.id FROM customers c
     WHERE ${IS_REACHABLE}
       AND (@minVisits <= 0 AND @lastVisitUntil IS NULL OR c.id IN (
         SELECT customer_id FROM ${CUSTOMER_VISITS}
         WHERE visits >= @minVisits AND (@lastVisitUntil IS NULL OR last_visit <= @lastVisitUntil)))
       AND (@minPoints <= 0 OR c.id IN (
         SELECT customer_id FROM loyalty_ledger GROUP BY customer_id HAVING ${LEDGER_BALANCE} >= @minPoints))
     ORDER BY c.created_at DESC, c.id`,
  ).all(filter);
}
