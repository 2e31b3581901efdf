/** The bonus wallet. Its ledger only grows, a balance is always the sum of it, and one point is one currency unit. */
import type { LoyaltyLedgerRow } from '../../db/rows/customers.ts';
import { insertRow, JSON_LIST, one, sql, sqlValue } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { requireCustomer } from './records.ts';

const WALLET_VIEW_LIMIT = 100;

/** The balance of a group of ledger rows. Unrounded, 4.10 less 1.10 would not cover a payment of 3.00. */
export const LEDGER_BALANCE = `MAX(0, ROUND(TOTAL(CASE type WHEN 'credit' THEN amount WHEN 'debit' THEN -amount END), 8))`;

export function getWalletBalance(customerId: string | null | undefined): Major {
  if (!customerId) return 0;
  return one(sqlValue<Major>(`SELECT ${LEDGER_BALANCE} FROM loyalty_ledger WHERE customer_id = ?`).get(customerId));
}

/** What one bill has earned ("credit") or spent ("debit"). */
export function ledgerTotal(billId: number, type: LoyaltyLedgerRow['type']): Major {
  const total = sqlValue<Major>('SELECT ROUND(TOTAL(amount), 8) FROM loyalty_ledger WHERE bill_id = ? AND type = ?');
  return one(total.get(billId, type));
}

/** In one query. A customer without ledger rows is absent. */
export function getWalletBalances(customerIds: readonly string[]): Map<string, Major> {
  const rows = sql<{ customer_id: string; balance: Major }>(
    `SELECT customer_id, ${LEDGER_BALANCE} AS balance FROM loyalty_ledger
     WHERE customer_id IN ${JSON_LIST} GROUP BY customer_id`,
  ).all(JSON.stringify(customerIds));
  return new Map(rows.map((row) => [row.customer_id, row.balance]));
}

/** The one way to move a balance. The description marks the kind of row, and the bonus summary reads it. */
export function addLedgerEntry(
  entry: Pick<LoyaltyLedgerRow, 'customer_id' | 'bill_id' | 'type' | 'amount' | 'description'>,
  at: string,
): void {
  insertRow<LoyaltyLedgerRow>('loyalty_ledger', { ...entry, created_at: at, updated_at: at });
}

/** Newest first. */
export function listLedgerEntries(customerId: string, limit: number): LoyaltyLedgerRow[] {
  return sql<LoyaltyLedgerRow>(
    'SELECT * FROM loyalty_ledger WHERE customer_id = ? ORDER BY created_at DESC, id DESC LIMIT ?',
  ).all(customerId, limit);
}

export function describeWallet(customerId: string) {
  requireCustomer(customerId);
  // The unary plus makes the planner read the customer's bills instead of all paid ones.
  const paidBills = "bills b WHERE b.customer_id = @customerId AND +b.payment_status = 'paid'";
  const points = (type: LoyaltyLedgerRow['type'], rows: string) =>
    `(SELECT TOTAL(amount) FROM loyalty_ledger WHERE ${rows} AND type = '${type}')`;
  return {
    balance: getWalletBalance(customerId),
    transactions: listLedgerEntries(customerId, WALLET_VIEW_LIMIT),
    bills: sql<object>(
      `SELECT b.id, b.bill_number, b.total, b.payment_status, b.paid_at, b.created_at,
         ${points('credit', 'bill_id = b.id')} AS points_earned, ${points('debit', 'bill_id = b.id')} AS points_redeemed
       FROM ${paidBills} ORDER BY COALESCE(b.paid_at, b.created_at) DESC, b.id DESC LIMIT ${WALLET_VIEW_LIMIT}`,
    ).all({ customerId }),
    summary: sql<object>(
      `SELECT (SELECT TOTAL(b.total) FROM ${paidBills}) AS totalSpent,
         ${points('credit', 'customer_id = @customerId')} AS totalPointsEarned,
         ${points('debit', 'customer_id = @customerId')} AS totalPointsRedeemed`,
    ).get({ customerId }),
  };
}
