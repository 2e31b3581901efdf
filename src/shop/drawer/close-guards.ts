/** What is still open when a shift or a day is about to be closed. */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Major, Minor } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { sessionBusinessDate } from './business-days.ts';
import { getOpenSession } from './gate.ts';

const UNPAID_SAMPLE_SIZE = 5;

interface UnpaidBill {
  order_id: number;
  order_number: string;
  bill_id: number;
  bill_number: string;
  /** The status of the order. */
  status: string;
  payment_status: string;
  total: Major;
  balance: Major;
  balance_cents: Minor;
  created_at: string;
}

export interface UnpaidBills {
  count: number;
  bill_count: number;
  pending_cents: Minor;
  /** The newest few. */
  sample: UnpaidBill[];
}

/** The open shift, unless it was opened on a later day than the one to be closed. */
export function openSessionBlockingDayClose(businessDate: string): CashSessionRow | undefined {
  const session = getOpenSession();
  return session && sessionBusinessDate(session) <= businessDate ? session : undefined;
}

/** The bills made from `openedAt` to `end`, both included, that still owe money. They carry over and block nothing. */
export function shiftUnpaidBillsInWindow(openedAt: string, end: string): UnpaidBills {
  const outstanding = 'COALESCE(b.balance, b.total, 0)';
  const bills = sql<UnpaidBill>(
    `SELECT o.id AS order_id, o.order_number, b.id AS bill_id, b.bill_number, o.status, b.payment_status,
       COALESCE(b.total, 0) AS total, ${outstanding} AS balance,
       CAST(ROUND(${outstanding} * @factor) AS INTEGER) AS balance_cents, b.created_at
     FROM bills AS b CROSS JOIN orders AS o ON o.id = b.order_id
     WHERE b.created_at BETWEEN @openedAt AND @end AND ${outstanding} > 0 AND o.status != 'cancelled'
       AND b.payment_status NOT IN ('paid', 'refunded', 'partially_refunded')
     ORDER BY b.created_at DESC, b.id DESC`,
  ).all({ openedAt, end, factor: getTenantMinorUnitFactor() });
  return {
    count: bills.length,
    bill_count: bills.length,
    pending_cents: sumOf(bills, ({ balance_cents }) => balance_cents),
    sample: bills.slice(0, UNPAID_SAMPLE_SIZE),
  };
}
