/** Unpaid orders. No stored index finds those without a bill, so a temporary table lists them. */
import { ensureTempIndex } from '../../db/temp-index.ts';

function noteUnbilled(condition: string): string {
  return `INSERT INTO unbilled_orders SELECT id FROM orders
    WHERE ${condition} AND NOT EXISTS (SELECT 1 FROM bills WHERE order_id = orders.id)`;
}

function reconsider(orderIds: string): string {
  return `BEGIN DELETE FROM unbilled_orders WHERE id IN (${orderIds}); ${noteUnbilled(`id IN (${orderIds})`)}; END`;
}

export const UNBILLED_ORDERS = {
  table: 'unbilled_orders',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS unbilled_orders (id INTEGER PRIMARY KEY);
    CREATE TEMP TRIGGER IF NOT EXISTS unbilled_orders_ai AFTER INSERT ON main.orders ${reconsider('NEW.id')};
    CREATE TEMP TRIGGER IF NOT EXISTS unbilled_orders_bill_ai AFTER INSERT ON main.bills ${reconsider('NEW.order_id')};
    CREATE TEMP TRIGGER IF NOT EXISTS unbilled_orders_bill_ad AFTER DELETE ON main.bills ${reconsider('OLD.order_id')};
    CREATE TEMP TRIGGER IF NOT EXISTS unbilled_orders_bill_au AFTER UPDATE OF order_id ON main.bills
    ${reconsider('OLD.order_id, NEW.order_id')};`,
  fill: noteUnbilled('TRUE'),
};

/** The condition on `orders` that it is not cancelled, and has no bill or one with something still to pay. */
export function prepareUnpaidOrders(): string {
  ensureTempIndex(UNBILLED_ORDERS);
  return `+orders.status != 'cancelled' AND orders.id IN (
    SELECT id FROM temp.unbilled_orders
    UNION ALL SELECT order_id FROM bills WHERE payment_status IN ('unpaid', 'partial') AND balance > 0
    UNION ALL SELECT order_id FROM bills WHERE payment_status IS NULL AND balance > 0)`;
}
