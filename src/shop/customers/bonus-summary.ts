import { one, sql } from '../../db/sql.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Major, type Minor, toMajor } from '../../rules/money.ts';
import { getGlobalCashbackPercent, getWelcomeBonus, isLoyaltyEnabled } from '../settings/loyalty.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { findCustomer } from './records.ts';
import { LEDGER_BALANCE } from './wallet.ts';
import { IS_WELCOME_CREDIT } from './welcome-bonus.ts';

const TOP_BALANCES = 5;

const IS_REFUND_CREDIT = "type = 'credit' AND COALESCE(description, '') LIKE 'Refund credit%'";
const IS_CASHBACK = `type = 'credit' AND bill_id IS NOT NULL AND NOT (${IS_REFUND_CREDIT})`;
const BILL_CUSTOMER = 'COALESCE(b.customer_id, o.customer_id)';

interface Window {
  start: string;
  end: string;
}

type Figures<Name extends string> = Record<Name, number>;

/** The bonus programme from `start` up to, but not including, `end`. Balances and the member count are today's. */
export function getLoyaltyBonusSummary(start: string, end: string) {
  const window = { start, end };
  const percent = getGlobalCashbackPercent();
  const balances = sql<{ customerId: string; balance: Major }>(
    `SELECT customer_id AS customerId, ${LEDGER_BALANCE} AS balance FROM loyalty_ledger
     GROUP BY customer_id HAVING balance > 0 ORDER BY balance DESC, customer_id`,
  ).all();
  return {
    enabled: isLoyaltyEnabled(),
    welcomeBonus: getWelcomeBonus(),
    cashbackPercent: Number.isFinite(percent) ? percent : 0,
    ...ledgerFigures(window),
    outstanding: sumOf(balances, (row) => row.balance),
    ...memberCounts(window),
    ...salesFigures(window),
    topBalances: balances.slice(0, TOP_BALANCES).map(({ customerId, balance }) => {
      const customer = findCustomer(customerId);
      return { customerId, name: customer?.name ?? null, phone: customer?.phone ?? null, balance };
    }),
  };
}

function ledgerFigures(window: Window) {
  type Issued = 'welcomeIssued' | 'welcomeCount' | 'cashbackIssued' | 'cashbackBills' | 'refundCredits';
  return one(
    sql<Figures<Issued | 'redeemed' | 'redeemedBills'>>(
      `SELECT TOTAL(amount) FILTER (WHERE ${IS_WELCOME_CREDIT}) AS welcomeIssued,
         COUNT(*) FILTER (WHERE ${IS_WELCOME_CREDIT}) AS welcomeCount,
         TOTAL(amount) FILTER (WHERE ${IS_CASHBACK}) AS cashbackIssued,
         COUNT(DISTINCT bill_id) FILTER (WHERE ${IS_CASHBACK}) AS cashbackBills,
         TOTAL(amount) FILTER (WHERE ${IS_REFUND_CREDIT}) AS refundCredits,
         TOTAL(amount) FILTER (WHERE type = 'debit') AS redeemed,
         COUNT(DISTINCT bill_id) FILTER (WHERE type = 'debit') AS redeemedBills
       FROM loyalty_ledger WHERE created_at >= @start AND created_at < @end`,
    ).get(window),
  );
}

function memberCounts(window: Window) {
  return one(
    sql<Figures<'membersTotal' | 'newMembers'>>(
      `SELECT COUNT(*) AS membersTotal, COUNT(*) FILTER (WHERE created_at >= @start AND created_at < @end) AS newMembers
       FROM customers WHERE is_active = 1`,
    ).get(window),
  );
}

/** A refund counts in the window in which it was made, whenever its bill was paid. */
function salesFigures(window: Window) {
  const factor = getTenantMinorUnitFactor();
  const paid = one(
    sql<Figures<'activeMembers' | 'memberBills' | 'memberSales' | 'totalBills' | 'totalSales'>>(
      `SELECT COUNT(DISTINCT ${BILL_CUSTOMER}) AS activeMembers, COUNT(${BILL_CUSTOMER}) AS memberBills,
         TOTAL(b.paid_amount) FILTER (WHERE ${BILL_CUSTOMER} IS NOT NULL) AS memberSales,
         COUNT(*) AS totalBills, TOTAL(b.paid_amount) AS totalSales
       FROM bills b JOIN orders o ON o.id = b.order_id
       WHERE b.paid_at >= @start AND b.paid_at < @end AND b.paid_amount > 0`,
    ).get(window),
  );
  const refunded = one(
    sql<{ total: Minor; toMembers: Minor }>(
      `SELECT TOTAL(r.amount_cents) AS total, TOTAL(r.amount_cents) FILTER (WHERE ${BILL_CUSTOMER} IS NOT NULL) AS toMembers
       FROM refunds r LEFT JOIN bills b ON b.id = r.bill_id LEFT JOIN orders o ON o.id = b.order_id
       WHERE r.created_at >= @start AND r.created_at < @end`,
    ).get(window),
  );
  return {
    ...paid,
    memberSales: paid.memberSales - toMajor(refunded.toMembers, factor),
    totalSales: paid.totalSales - toMajor(refunded.total, factor),
  };
}
