/*
 * Divides one bill among guests over HTTP and checks that the resulting checks still equal the
 * order to the cent. A dine-in order with tax, service and a discount is prepared first, and its
 * lines and bill land in module variables that the helpers read. Tests then cancel, pay, refund or
 * divide again, and compare replies with stored rows. The nested group places orders of its own at
 * 20 % tax. Since several tests split or pay the same bill, each needs it freshly prepared.
 */
import { describe, expect, it } from 'vitest';
import { sumOf } from '../../src/rules/lists.ts';
import { getOrdersWithItemsForBills } from '../../src/shop/billing/bill-lines.ts';
import type { Json } from '../support/client.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { enableTax, TAXED } from '../support/tax.ts';
import { expectRefusal, rows, stored } from './books.ts';

/**
 * On the net basis the charge follows the discount: 10 % of 22.32 is 2.23, where 10 % of 24.00
 * would be 2.40.
 */
const SERVICE = { id: 'service_charge', name: 'Service', type: 'percentage', value: 10, calculation_basis: 'net' };

let menu: Menu;
let table: Json;
let bill: Json;
let teas: Json;
let sandwich: Json;
let cake: Json;

/** 24.00 less 7 % is 22.32; with 2.23 of service and 10 % of tax on both, 27.00. */
const shop = useShop({
  async prepare(prepared) {
    const { owner } = prepared;
    menu = await createMenu(owner);
    await enableTax(owner, { charges: ['service_charge'] });
    await owner.put('/api/settings/charges', [{ ...SERVICE, order_types: ['dine_in'] }]).ok();
    await prepared.set({ split_checks_enabled: 'true' });
    ({ table } = await owner.post('/api/tables', { number: '7' }).ok());
    const items = [line(menu.tea, 3), line(menu.sandwich), line(menu.cake)];
    const order = await placeOrder(owner, items, { type: 'dine_in', table_id: table.id });
    [teas, sandwich, cake] = order.items;
    const { id } = await billOrder(owner, order);
    ({ bill } = await owner.post(`/api/bills/${id}/discount`, { type: 'percentage', value: 7 }).ok());
  },
});

const check = (...held: [Json, unknown][]) => ({
  items: held.map(([{ id }, quantity]) => ({ order_item_id: id, quantity })),
});
const split = ({ id }: Json, ...checks: object[]) => shop.owner.post(`/api/bills/${id}/split-check`, { checks });
/**
 * The subtotals are 3 + 10 = 13, 2 × 3 = 6 and 5. The padded label must come back trimmed, the
 * quantity sent as text must count as 2, and unlabelled checks are named by position.
 */
const splitInThree = async () =>
  (await split(bill, { ...check([teas, 1], [sandwich, 1]), label: ' Ana ' }, check([teas, '2']), check([cake, 1])).ok())
    .bills;

/**
 * Reaches lines of the shared order alone; orders placed by `dine` bring their own `change`.
 */
const changeLine = ({ id }: Json, action: 'cancel' | 'restore') =>
  shop.owner.patch(`/api/orders/${bill.order_id}/items/${id}/${action}`, {});

/**
 * Sums over all stored bills, so it fits only tests in which no second order is billed. Amounts
 * are rounded to cents before adding, which keeps binary fractions out of the comparison, and the
 * column name sits in both arrays so that a failure shows it.
 */
function expectChecksToAddUp(): void {
  const cents = (amount: number) => Math.round(amount * 100);
  for (const column of ['subtotal', 'discount_amount', 'tax_amount', 'service_charge', 'total']) {
    const order = stored('orders', { id: bill.order_id });
    expect([column, sumOf(rows('bills'), (row) => cents(row[column]))]).toEqual([column, cents(order[column])]);
  }
}

it('keeps the checks adding up to the order through a cancellation, and ends the order with the last one', async () => {
  const [ana, second, third] = await splitInThree();
  // The first check keeps the id of the divided bill. Rounding each service share on its own would
  // give 1.21 + 0.56 + 0.47 = 2.24, a cent above the order's 2.23, so the shares must be settled
  // against each other.
  expect([ana, second, third]).toMatchObject([
    { id: bill.id, split_label: 'Ana', subtotal: 13, discount_amount: 0.91, service_charge: 1.21 },
    { split_label: 'Guest 2', subtotal: 6, discount_amount: 0.42, split_group_id: ana.split_group_id },
    { split_label: 'Guest 3', subtotal: 5, discount_amount: 0.35, discount_value: 7 },
  ]);
  expectChecksToAddUp();

  await changeLine(cake, 'cancel').ok();
  // With its sole line cancelled the check owes nothing and counts as paid; restoring the line
  // must reopen it and clear the payment time.
  expect(stored('bills', third)).toMatchObject({ total: 0, payment_status: 'paid' });
  expectChecksToAddUp();
  await changeLine(cake, 'restore').ok();
  expect(stored('bills', third)).toMatchObject({ total: third.total, payment_status: 'unpaid', paid_at: null });
  expectChecksToAddUp();

  await payBill(shop.owner, ana, [
    { method: 'card', amount: 10 },
    { method: 'cash', amount: 5 },
  ]);
  // The cake is on an unpaid check, yet the payment on a sibling already bars its cancellation.
  expect((await changeLine(cake, 'cancel')).status).toBe(409);
  await payBill(shop.owner, second);
  const state = () => [stored('orders', { id: bill.order_id }).status, stored('tables', table).status];
  expect(state()).toEqual(['pending', 'occupied']);
  await payBill(shop.owner, third, [{ method: 'card' }]);
  expect(state()).toEqual(['completed', 'available']);
});

it('loses no cent where a discount rounds the added and the included tax apart', async () => {
  const bun = await addProduct(shop.owner, { price: 1.5, tax_category_id: TAXED });
  const wine = await addProduct(shop.owner, { price: 6.1, tax_category_id: TAXED, tax_behavior: 'inclusive' });
  await shop.owner.put('/api/settings/charges', []).ok();
  await shop.owner.put('/api/settings/discount', { discount_max_percentage: 50 }).ok();
  const order = await placeOrder(shop.owner, [line(bun), line(wine)], { type: 'dine_in' });
  const { id } = await billOrder(shop.owner, order);
  const halved = await shop.owner.post(`/api/bills/${id}/discount`, { type: 'percentage', value: 50 }).ok();
  // Half of the bun's 0.15 of tax is charged as 0.08, but recorded as 0.07 beside the wine's 0.28.
  expect(halved.bill).toMatchObject({ tax_amount: 0.35, total: 3.88 });
  const { bills } = await split({ id }, ...order.items.map((item: Json) => check([item, 1]))).ok();
  // Sharing out the recorded 0.07 instead of the charged 0.08 would bring the bun to 0.82 and,
  // with the wine's 3.05, the sum to 3.87.
  expect(sumOf(bills, ({ total }: Json) => Math.round(total * 100))).toBe(388);
});

it('shows each check its own share of the lines, also after one is divided again', async () => {
  const [ana, second] = await splitInThree();
  await payBill(shop.owner, ana);
  // Read through one check, the order is cut down to that check's part: 2 of the 3 teas, and so
  // two thirds of the tax.
  const { order } = (await shop.owner.get(`/api/bills/${second.id}`).ok()).bill;
  // The teas carry 0.84 of tax after the discount.
  expect(order).toMatchObject({
    table: { name: '7' },
    items: [{ quantity: 2, subtotal: 6, tax_amount: 0.56, tax_breakdown: [{ title: 'VAT', amount: 0.56 }] }],
  });

  // The limit is the 2 teas on this check, not the 3 on the order. Ana's payment does not stand in
  // the way, as it belongs to another check.
  await expectRefusal(() => split(second, check([teas, 2]), check([teas, 1])), 400, 'Allocate all 2 × Tea');
  await split(second, check([teas, 1]), check([teas, 1])).ok();
  expectChecksToAddUp();
  // The same tea line now turns up under three bills with one unit each, and 0.84 / 3 is 0.28.
  const shares = [...getOrdersWithItemsForBills(rows('bills')).values()].flatMap(({ items }) => items);
  expect(shares.filter(({ id }) => id === teas.id)).toMatchObject(Array(3).fill({ quantity: 1, tax_amount: 0.28 }));
});

it('refunds only a line that one check holds whole, and puts its mirror on that check', async () => {
  const paid = await splitInThree();
  for (const each of paid) await payBill(shop.owner, each);
  const approval = { method: 'cash', approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
  // The request always names the first check, so the outcome depends on how much of the line it
  // holds: none of the cake, 1 of 3 teas, the whole sandwich.
  const refund = ({ id }: Json) =>
    shop.owner.post('/api/refunds', { bill_id: bill.id, order_item_id: id, ...approval });
  await expectRefusal(() => refund(cake), 400, 'Item is not allocated to this split bill', 'split_item_unallocated');
  const partial = 'Partially allocated split items cannot be refunded as a whole item';
  await expectRefusal(() => refund(teas), 409, partial, 'split_item_partial');
  // 10.00 less 0.70 is 9.30, and 0.93 of tax makes 10.23; the service charge is not part of it.
  expect((await refund(sandwich).ok()).refund.amount_cents).toBe(1023);
  const { items } = (await shop.owner.get(`/api/bills/${bill.id}`).ok()).bill.order;
  expect(items.map(({ product_name }: Json) => product_name)).toEqual(['Tea', 'Sandwich', 'Refund: Sandwich']);
});

describe('with 20 % added, each guest pays for their own lines', () => {
  const taxed = (price: number) => addProduct(shop.owner, { price, tax_category_id: TAXED });
  const exempt = (price: number) => addProduct(shop.owner, { price, tax_category_id: TAXED, tax_behavior: 'exempt' });
  const totals = () => rows('bills', `order_id <> ${bill.order_id}`).map(({ total }) => total);
  const refund = (from: Json, item: Json) => {
    const approval = { method: 'cash', approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
    return shop.owner.post('/api/refunds', { bill_id: from.id, order_item_id: item.id, ...approval }).ok();
  };

  // Tax and charges are set before the order is placed, so that it is priced with them. The
  // default empty list also removes the service charge left by the preparation.
  async function dine(products: Json[], charges: object[] = []) {
    await enableTax(shop.owner, { rate: 20 });
    await shop.owner.put('/api/settings/charges', charges).ok();
    const cart = products.map((product) => line(product));
    const order = await placeOrder(shop.owner, cart, { type: 'dine_in' });
    const change = (item: Json, action: string) =>
      shop.owner.patch(`/api/orders/${order.id}/items/${item.id}/${action}`, {}).ok();
    return { items: order.items, whole: await billOrder(shop.owner, order), change };
  }

  it('when one line is exempt, also after a cancellation, and can have it refunded', async () => {
    const { items, whole, change } = await dine([await taxed(10), await exempt(10), await taxed(5)]);
    const [wine, bread, olives] = items;
    const { bills } = await split(whole, check([wine, 1]), check([bread, 1], [olives, 1])).ok();
    // The wine owes 10.00 and 2.00 of tax; the other check owes 10.00 exempt plus 5.00 and 1.00.
    // Sharing tax by subtotal would move part of the wine's tax onto the bread.
    expect(totals()).toEqual([12, 16]);
    await change(olives, 'cancel');
    expect(totals()).toEqual([12, 10]);
    for (const each of bills) await payBill(shop.owner, each);
    expect((await refund(bills[1], bread)).refund.amount_cents).toBe(1000);
  });

  it('and for the discount and the service on them', async () => {
    const { items, whole } = await dine(
      [await taxed(10), await exempt(10)],
      [{ ...SERVICE, order_types: ['dine_in'] }],
    );
    await shop.owner.post(`/api/bills/${whole.id}/discount`, { type: 'percentage', value: 10 }).ok();
    const { bills } = await split(whole, check([items[0], 1]), check([items[1], 1])).ok();
    expect(bills).toMatchObject(Array(2).fill({ subtotal: 10, discount_amount: 1, service_charge: 0.9 }));
    // Each owes 9.00, 0.90 of service and 0.18 of tax on that; the wine bears 1.80 more.
    expect(totals()).toEqual([11.88, 10.08]);
  });

  it('when a check is divided again after a refund on its sibling', async () => {
    const { items, whole } = await dine([await taxed(5), await taxed(50), await taxed(2)]);
    const [soup, steak, cola] = items;
    const [first, rest] = (await split(whole, check([soup, 1]), check([steak, 1], [cola, 1])).ok()).bills;
    await shop.owner.patch(`/api/order-items/${soup.id}/status`, { status: 'preparing' }).ok();
    await payBill(shop.owner, first);
    await refund(first, soup);
    // The soup's refund must not leak into this division: 50.00 and 2.00 still bear 10.00 and 0.40
    // of tax, and the first check keeps its 6.00.
    expect((await split(rest, check([steak, 1]), check([cola, 1])).ok()).bills).toMatchObject([
      { total: 60, tax_amount: 10, tax_breakdown: [{ amount: 10 }] },
      { total: 2.4, tax_amount: 0.4, tax_breakdown: [{ amount: 0.4 }] },
    ]);
    expect(totals()).toEqual([6, 60, 2.4]);
  });

  it('and the tax on their part of a restored line that no check holds', async () => {
    const { items, whole, change } = await dine([await taxed(10), await taxed(9), await taxed(1), await taxed(20)]);
    const [soup, steak, cola, wine] = items;
    await change(wine, 'cancel');
    const [, rest] = (await split(whole, check([soup, 1]), check([steak, 1], [cola, 1])).ok()).bills;
    await change(wine, 'restore');
    await split(rest, check([steak, 1]), check([cola, 1])).ok();
    // The wine was cancelled during the first split, so no check holds it. Once restored, its
    // 24.00 is spread by the held subtotals of 10, 9 and 1: 12.00 + 12.00, 10.80 + 10.80 and 1.20
    // + 1.20.
    expect(totals()).toEqual([24, 21.6, 2.4]);
  });
});

it('refuses a division that does not hold every unit once, or comes after a payment', async () => {
  const food = check([sandwich, 1], [cake, 1]);
  // The fourth case adds up to exactly 3 teas and is still refused, because one check names the
  // line twice.
  for (const [checks, error] of [
    [[food], 'Create between 2 and 20 guest checks'],
    [[food, { label: 'Bo' }], 'Bo must contain at least one item'],
    [[food, check([teas, 1.5])], 'Invalid item allocation in Guest 2'],
    [[food, check([teas, 1], [teas, 2])], 'Guest 2 contains the same item more than once'],
    [[food, check([teas, 4])], 'Allocate all 3 × Tea'],
  ] as const) {
    await expectRefusal(() => split(bill, ...checks), 400, error);
  }
  await payBill(shop.owner, bill, [{ method: 'card', amount: 1 }]);
  // This division holds each unit once, so the refusals stem from the payment and the setting.
  // With the setting off, the 403 comes first although the payment still stands.
  const sound = () => split(bill, food, check([teas, 3]));
  await expectRefusal(sound, 409, 'A check can only be split before any payment is recorded');
  await shop.set({ split_checks_enabled: 'false' });
  await expectRefusal(sound, 403, 'Split checks are not enabled');
});
