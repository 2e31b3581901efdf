/*
 * Lets order tests work on the database directly, beside the API: it snapshots the sale tables,
 * reads an order's audit trail, inserts a customer and saves a fixed set of charges through the
 * settings endpoint. The readers return plain values, so a test can compare them by content.
 */
import { sql } from '../../src/db/sql.ts';
import type { Client, Json } from '../support/client.ts';
import { rows } from '../support/rows.ts';

/**
 * The names go into the SQL text as they are, because a table name cannot be a bound parameter.
 */
const SALE_TABLES =
  `orders order_items order_item_addons order_audit_log order_idempotency sequences bills products addons
  inventory_movements supplies supply_movements loyalty_stamp_events tables`.split(/\s+/);

/** Everything that a sale writes, to compare before and after a refusal. */
export const saleTables = () => SALE_TABLES.map((table) => rows(`SELECT * FROM ${table}`));

/**
 * Oldest entry first, by id, so a test can compare the whole sequence; details that are not valid
 * JSON make this throw.
 */
export function auditOf(order: { id: number }): [action: string, details: Json][] {
  const events = rows('SELECT action, details_json FROM order_audit_log WHERE order_id = ? ORDER BY id', order.id);
  return events.map(({ action, details_json }) => [action, JSON.parse(details_json)]);
}

export function addCustomerRow(id: string, name: string, phone: string | null = null): void {
  sql('INSERT INTO customers (id, name, phone) VALUES (?, ?, ?)').run(id, name, phone);
}

/** A waivable service charge of 10 % for dine-in, and a bag at 0.50 for takeaway that must be opted into. */
export function configureCharges(owner: Client): Promise<Json> {
  const common = { calculation_basis: 'net', is_active: true, is_optional: true };
  const charges = [
    {
      id: 'service_charge',
      name: 'Service',
      type: 'percentage',
      value: 10,
      order_types: ['dine_in'],
      is_default_active: true,
    },
    { id: 'bag', name: 'Bag', type: 'fixed', value: 0.5, order_types: ['takeaway'], is_default_active: false },
  ];
  // `charge` is spread last, so a key set on one charge would win over the shared one.
  return owner.put('/api/settings/charges', { charges: charges.map((charge) => ({ ...common, ...charge })) }).ok();
}
