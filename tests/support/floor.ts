/*
 * Creates tables and held carts through the API, but seats orders and reads table status directly
 * in this process's database.
 */
import { randomUUID } from 'node:crypto';
import type { OrderRow } from '../../src/db/rows/sales.ts';
import { insertRow } from '../../src/db/sql.ts';
import { findTable, occupyTable } from '../../src/shop/floor/occupancy.ts';
import type { Client } from './client.ts';

export async function addTable(by: Client, number: string, changes: object = {}): Promise<string> {
  return (await by.post('/api/tables', { number, ...changes }).ok()).table.id;
}

/** Seats an order without lines, which is all that the floor looks at. */
export function seatOrder(table_id: string, changes: Partial<OrderRow> = {}): number {
  occupyTable(table_id);
  // The random order number lets a test seat several orders without a clash.
  return insertRow<OrderRow>('orders', { order_number: randomUUID(), type: 'dine_in', table_id, ...changes });
}

export const statusOf = (tableId: string) => findTable(tableId)?.status;

export const CART_LINE = { id: 'line-1', product: { id: 'tea' }, quantity: 2, addons: [] };

/**
 * Gives the pending reply, so a test can either call ok() or look at a refusal.
 */
export const holdCart = (by: Client, tableId: string, changes: object = {}) =>
  by.post('/api/held-orders', { tableId, items: [CART_LINE], ...changes });
