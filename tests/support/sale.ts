import type { Client, Json } from './client.ts';

type Changes = Record<string, unknown>;

const CASH = [{ method: 'cash' }];

/** A line of a cart: `line(menu.latte, 2, { variant_id: menu.large.id, addons: [{ id: menu.shot.id }] })`. */
export function line(product: { id: string }, quantity = 1, changes: Changes = {}): Changes {
  return { product_id: product.id, quantity, ...changes };
}

/** Places a takeaway order unless told otherwise, and gives its record with `items`. */
export async function placeOrder(by: Client, items: readonly Changes[], changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/orders', { type: 'takeaway', items, ...changes }).ok()).order;
}

export async function billOrder(by: Client, order: { id: number }): Promise<Json> {
  return (await by.post('/api/bills/generate', { order_id: order.id }).ok()).bill;
}

/** Pays what is due in cash unless given tenders such as `{ method: 'card', amount: 4 }`, and gives the bill. */
export async function payBill(by: Client, bill: { id: number }, payments: readonly Changes[] = CASH): Promise<Json> {
  return (await by.post(`/api/bills/${bill.id}/payments`, { payments }).ok()).bill;
}

/** Places, bills and pays. `order` is the record as it was placed, `bill` the one after the payment. */
export async function sell(
  by: Client,
  items: readonly Changes[],
  { payments, ...changes }: Changes & { payments?: readonly Changes[] } = {},
): Promise<{ order: Json; bill: Json }> {
  const order = await placeOrder(by, items, changes);
  return { order, bill: await payBill(by, await billOrder(by, order), payments) };
}
