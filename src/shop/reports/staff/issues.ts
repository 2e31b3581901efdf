/** What happened to sales that the owner may want to ask about. */
import { sql } from '../../../db/sql.ts';
import { fieldsOf, parseJson } from '../../../rules/fields.ts';
import type { Major, Minor } from '../../../rules/money.ts';
import { prepareRefundsInWindow } from '../../drawer/cash-indexes.ts';
import { PLACED_IN_WINDOW } from '../live-lines.ts';
import type { Person, StaffView } from './view.ts';

/** Each kind has further fields of its own. */
export interface Issue extends Person {
  kind: 'auto_closed' | 'cash_short' | 'handover_unreadable' | 'handover' | 'refund' | 'voided' | 'cancelled' | 'price';
  at: string;
  /** A second person whom it involves. */
  taker_id?: string;
}

interface SaleEvent {
  at: string;
  user_id: string | null;
  order_number: string | null;
}

/** The rows whose person is in the view, with that person's name. */
function eventsOf<Details>(view: StaffView, query: string) {
  return sql<SaleEvent & Details>(query)
    .all(view.bounds)
    .filter(({ user_id }) => view.includes(user_id))
    .map((row) => ({ ...row, ...view.person(row.user_id) }));
}

/** Who made the latest such entry in the log of order `o`. An imported order has no log. */
function latestActor(condition: string): string {
  return `(SELECT actor_user_id FROM order_audit_log WHERE order_id = o.id AND ${condition} ORDER BY id DESC LIMIT 1)`;
}

export function saleIssues(view: StaffView): Issue[] {
  return [...refunds(view), ...voidedLines(view), ...cancelledOrders(view), ...typedPrices(view)];
}

function refunds(view: StaffView): Issue[] {
  return eventsOf<{ amount_cents: Minor; reason: string | null; approved_by: string | null }>(
    view,
    `SELECT r.created_at AS at, r.created_by AS user_id, o.order_number, r.amount_cents, r.reason, r.approved_by
     FROM refunds AS r LEFT JOIN bills AS b ON b.id = r.bill_id LEFT JOIN orders AS o ON o.id = b.order_id
     WHERE ${prepareRefundsInWindow()}`,
  ).map((row) => ({ kind: 'refund', ...row, approved_by: view.person(row.approved_by).name }));
}

function voidedLines(view: StaffView): Issue[] {
  return eventsOf<{ item: string; amount: Major; details_json: string | null }>(
    view,
    `SELECT a.created_at AS at, a.actor_user_id AS user_id, o.order_number, COALESCE(i.product_name, '—') AS item,
       COALESCE(i.total, 0) AS amount, a.details_json
     FROM order_audit_log AS a
     LEFT JOIN orders AS o ON o.id = a.order_id LEFT JOIN order_items AS i ON i.id = a.order_item_id
     WHERE a.action IN ('item_voided', 'item_cancelled') AND a.created_at >= @start AND a.created_at < @end`,
  ).map(({ details_json, ...row }) => {
    const { approved_by } = fieldsOf(parseJson(details_json));
    return {
      kind: 'voided',
      ...row,
      approved_by: typeof approved_by === 'string' ? view.person(approved_by).name : null,
    };
  });
}

function cancelledOrders(view: StaffView): Issue[] {
  const canceller = latestActor(
    "action = 'status_changed' AND IIF(json_valid(details_json), details_json ->> '$.to', NULL) = 'cancelled'",
  );
  // "+" makes SQLite search by the date range instead of reading every cancelled order.
  return eventsOf<{ amount: Major; by_creator: number }>(
    view,
    `SELECT COALESCE(o.cancelled_at, o.updated_at, o.created_at) AS at, COALESCE(${canceller}, o.user_id) AS user_id,
       o.order_number, o.total AS amount, ${canceller} IS NULL AS by_creator
     FROM orders AS o WHERE o.created_at >= @start AND o.created_at < @end AND +o.status = 'cancelled' AND o.total > 0`,
  ).map((row) => ({ kind: 'cancelled', ...row, by_creator: row.by_creator === 1 }));
}

function typedPrices(view: StaffView): Issue[] {
  return eventsOf<{ item: string; from: Major | null; to: Major }>(
    view,
    `SELECT COALESCE(i.price_overridden_at, o.created_at) AS at, COALESCE(i.price_overridden_by, o.user_id) AS user_id,
       o.order_number, i.product_name AS item, i.original_unit_price AS "from", COALESCE(i.unit_price, 0) AS "to"
     FROM orders AS o CROSS JOIN order_items AS i ON i.order_id = o.id
     WHERE ${PLACED_IN_WINDOW} AND i.price_overridden = 1 AND i.voided_at IS NULL
       AND COALESCE(i.status, '') NOT IN ('cancelled', 'voided')`,
  ).map((row) => ({ kind: 'price', ...row }));
}

/** Newest first. Discounts are not listed as issues. One below a whole unit of the currency is only rounding. */
export function orderDiscounts(view: StaffView) {
  const giver = latestActor("action IN ('order_discount_applied', 'item_discount_applied')");
  return eventsOf<{ amount: Major; reason: string | null }>(
    view,
    `SELECT o.created_at AS at, o.order_number, o.discount_amount AS amount, o.discount_reason AS reason,
       COALESCE(${giver}, o.user_id) AS user_id
     FROM orders AS o WHERE ${PLACED_IN_WINDOW} AND o.discount_amount >= 1 ORDER BY o.created_at DESC, o.id DESC`,
  );
}
