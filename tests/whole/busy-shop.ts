import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { fieldsOf } from '../../src/rules/fields.ts';
import type { Json } from '../support/client.ts';
import { clock, TEST_START } from '../support/clock.ts';
import { addCustomer, enableStampCard, giveStamps } from '../support/customers.ts';
import { createMenu } from '../support/menu.ts';
import { addPrinter } from '../support/printers.ts';
import { billOrder, line, placeOrder, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { type Shop, useShop } from '../support/shop.ts';
import { addSupplier, addSupply, setRecipe } from '../support/stock.ts';
import { fenceNetwork } from './network-fence.ts';

export const TODAY = '2026-03-10';
export const YESTERDAY = '2026-03-09';

export const TEMPLATE = {
  format: 'harbrin-merchant-print-template',
  schemaVersion: 1,
  documentType: 'receipt',
  blocks: [{ kind: 'totals', visible: true, labels: { tax: 'VAT' } }, { kind: 'message' }],
};

export type Records = Awaited<ReturnType<typeof trade>>;

/** A shop in the middle of its second day, with a record of nearly every kind, and no way out of the machine. */
export function useBusyShop(): { shop: Shop; records: () => Records } {
  fenceNetwork();
  let records: Records;
  const shop = useShop({
    env: { MIREL_WHATSAPP_SOCKET_DISABLED: '1' },
    async prepare() {
      records = await trade(shop);
    },
  });
  return { shop, records: () => records };
}

async function trade(shop: Shop) {
  const { owner } = shop;
  const post = (path: string, body: object) =>
    owner.post(`/api/${path}`, body, { 'Idempotency-Key': randomUUID() }).ok();
  /** Gives the one record that the answer wraps, or else the answer. */
  const add = async (path: string, body: object): Promise<Json> => {
    const answer = await post(path, body);
    return answer.id ? answer : Object.values(answer).find((value) => fieldsOf(value).id);
  };

  clock.advance({ days: -1 });
  await shop.set({ split_checks_enabled: true });
  await enableStampCard(owner);
  await owner.put('/api/settings/discount', { discount_mode: 'both' }).ok();
  const charge = {
    id: 'corkage',
    name: 'Corkage',
    type: 'fixed',
    value: 3,
    calculation_basis: 'net',
    is_optional: true,
  };
  await owner.put('/api/settings/charges', { charges: [{ ...charge, order_types: ['dine_in'] }] }).ok();
  const menu = await createMenu(owner);
  const supplier = await addSupplier(owner);
  const supply = await addSupply(owner, { stock_quantity: 5000, unit_cost: 0.02, supplier_id: supplier.id });
  await setRecipe(owner, menu.coffee, [[supply, 18]]);
  const cashier = await shop.as('cashier');
  const chef = await shop.as('chef');
  const customer = await addCustomer(owner, { phone: '+12125550123' });
  await giveStamps(owner, customer, 9);
  const pastShift = await openShift(owner, 10_000);
  await sell(owner, [line(menu.coffee)]);
  await closeShift(owner);
  const dayClose = await closeDay(owner, 10_400);

  clock.set(TEST_START);
  const shift = await openShift(owner, 10_400);
  const table = await add('tables', { number: 'T1', floor: 'Hall' });
  const freeTable = await add('tables', { number: 'T2', floor: 'Hall' });
  const cart = [line(menu.coffee, 2, { addons: [{ id: menu.shot.id }] }), line(menu.cake, 2)];
  const paid = await sell(owner, cart, { customer_id: customer.id });
  const billed = await placeOrder(owner, cart, { type: 'dine_in' });
  const order = await placeOrder(owner, cart, { type: 'dine_in', table_id: table.id, customer_id: customer.id });
  const expenseCategory = await add('expenses/categories', { name: 'Rent' });
  const newExpense = {
    category_id: expenseCategory.id,
    description: 'March',
    amount_minor: 5000,
    currency_code: 'USD',
    incurred_on: TODAY,
  };
  const [expense, paidExpense] = [await add('expenses', newExpense), await add('expenses', newExpense)];
  await post(`purchasing/products/${menu.cake.id}/receive`, {
    packs: 5,
    pack_cost_cents: 200,
    payment_mode: 'consignment',
    supplier_id: supplier.id,
  });

  return {
    ...menu,
    ...{ supplier, supply, cashier, chef, customer, pastShift, dayClose, shift, table, freeTable },
    ...{ paid, billed, order, charge, expenseCategory, newExpense, expense, paidExpense },
    owner,
    bill: await billOrder(owner, billed),
    scheduled: await placeOrder(owner, cart, { scheduled_for: `${TODAY}T18:00` }),
    expensePayment: (await post(`expenses/${paidExpense.id}/payments`, { amount_minor: 1000, method: 'cash' })).payment,
    pie: await add('products', {
      name: 'Pie',
      price: 9,
      variants: [{ name: 'Whole', price: 9, track_inventory: true }],
    }),
    taxOverride: await add('tax-packs/overrides', {
      entity_type: 'product',
      entity_id: menu.tea.id,
      category_id: 'standard',
    }),
    movement: await add('cash-closures/movements', {
      business_date: TODAY,
      movement_type: 'pay_in',
      amount_cents: 500,
      reason: 'Coins',
    }),
    method: await add('payment-methods', { name: 'Voucher' }),
    counter: await add('counters', { name: 'Front', role: 'ordering' }),
    station: await add('kitchen-stations', { name: 'Bar', category_ids: [menu.drinks.id] }),
    template: await add('print-templates', { name: 'Plain', payload: TEMPLATE }),
    printer: await addPrinter(owner, { port: await startPaperBin() }),
    roles: await owner.get('/api/authorization/roles').ok(),
    overrides: await owner.get(`/api/authorization/users/${cashier.id}`).ok(),
  };
}

/** A printer that takes whatever it is sent, for as long as the test file runs. */
async function startPaperBin(): Promise<unknown> {
  const bin = createServer((socket) => socket.on('error', () => {}).resume()).unref();
  await once(bin.listen(0, '127.0.0.1'), 'listening');
  return fieldsOf(bin.address()).port;
}
