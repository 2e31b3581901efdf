/**
 * How SQL reads the payments taken on a bill. Every cash figure goes through these fragments, so that all agree on what
 * a line is, when it was taken and whether it is cash. Their arguments come from code only.
 */

/** The elements of a JSON list. An old bill's single value counts as one element, and unreadable text as none. */
function entriesOf(details: string): string {
  return `json_each(CASE
    WHEN json_valid(${details}) IS NOT 1 THEN '[]'
    WHEN json_type(${details}) = 'array' THEN ${details}
    ELSE json_array(json(${details})) END)`;
}

const field = (name: string) => `json_extract(line.value, '$.${name}')`;

const BILL_TIME = 'datetime(b.paid_at), datetime(b.created_at)';

/**
 * Selects the payment lines of the bills `b` that meet the condition. `entry` is the whole line as JSON, `amount` is in
 * major units, `line_time` is when the line was taken and `bill_time` when its bill was settled.
 */
export function selectPaymentLines(billCondition: string): string {
  return `
    SELECT b.id AS bill_id, b.order_id, line.key AS position, line.value AS entry,
      COALESCE(NULLIF(${field('method')}, ''), 'unknown') AS method,
      CAST(${field('payment_method_id')} AS INTEGER) AS payment_method_id,
      CAST(${field('amount')} AS REAL) AS amount,
      json_type(line.value, '$.amount') IN ('integer', 'real') AS amount_is_number,
      CAST(${field('cash_session_id')} AS INTEGER) AS cash_session_id,
      COALESCE(datetime(${field('timestamp')}), ${BILL_TIME}) AS line_time,
      COALESCE(${BILL_TIME}) AS bill_time
    FROM bills AS b CROSS JOIN ${entriesOf('b.payment_details')} AS line
    WHERE (${billCondition}) AND line.type = 'object'`;
}

/**
 * Defines `payment_lines` in a WITH clause. It is materialized so that no outer condition is ever tried on an entry
 * that is not an object, which would fail as malformed JSON.
 */
export function paymentLines(billCondition: string): string {
  return `payment_lines AS MATERIALIZED (${selectPaymentLines(billCondition)})`;
}

/** Unlike the check of a new tender, this includes inactive methods: a stored cash line stays cash. */
export const IS_DRAWER_CASH = `(
  lower(method) = 'cash' OR payment_method_id IN (SELECT id FROM payment_methods WHERE lower(name) = 'cash'))`;

export const IS_CASH_REFUND = "lower(method) = 'cash'";

/** A line in minor units by `@factor`, halves away from zero. */
export const LINE_CENTS = 'CAST(ROUND(amount * @factor) AS INTEGER)';

/**
 * The bills that can hold a line taken in [`@start`, `@end`). One extra day allows for a bill whose settlement is dated
 * before its lines. "+" stops SQLite from using the indexes of these dates, which would match years of bills.
 */
export const BILLS_AROUND_WINDOW =
  "+b.created_at < @end AND (+b.paid_at IS NULL OR +b.paid_at >= datetime(@start, '-1 day'))";
