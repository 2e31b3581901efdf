/*
 * Follows tax through whole sales, from the preview over the order and bill to receipts, reports
 * and the day's closing, and expects the same figures at each stage. The shop starts with a ten
 * percent tax that also covers delivery, and the tests change rates, categories or discounts from
 * there. Several of them change the tax setup while an order is open, which shows what is fixed at
 * the time of sale and what is worked out again. Prices are chosen so that a rounding slip moves a
 * result by a whole cent.
 */
import { expect, it } from 'vitest';
import { resolveTaxComponents } from '../../src/rules/tax/components.ts';
import { csvPart, refund } from '../reports/trading-day.ts';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { enableTax, manualTaxForm, TAXED } from '../support/tax.ts';

/**
 * Both are filled in by prepare and so hold nothing while the file loads; read them inside a test,
 * not in a table of cases.
 */
let soup: Json;
let cart: Json[];

const shop = useShop({
  async prepare({ owner }) {
    soup = await addProduct(owner, { price: 10 });
    const wine = await addProduct(owner, { price: 21.99, tax_behavior: 'inclusive' });
    const milk = await addProduct(owner, { price: 3, tax_behavior: 'exempt' });
    await enableTax(owner, { charges: ['delivery'] });
    // Added after tax is enabled and with an explicit null, because enabling it gives a category
    // to products that are already there.
    const uncategorised = await addProduct(owner, { price: 5.01, tax_category_id: null });
    cart = [line(soup, 2), line(wine), line(milk), line(uncategorised)];
  },
});

it('gives one cart the same tax and total in the preview, the order and the bill, also after a discount', async () => {
  const delivery = { delivery_charge: 4.05 };
  const order = await placeOrder(shop.owner, cart, { type: 'delivery', delivery_address: 'Elm St 1', ...delivery });
  expect(order.items.map(({ tax_type }: Json) => tax_type)).toEqual(['exclusive', 'inclusive', 'none', 'none']);
  const { id } = await billOrder(shop.owner, order);

  // The discount goes to the preview alone. The bill is read afresh and must already carry the
  // same discount, so it has to be applied to the bill before this is called.
  async function expectAgreement(discount: object, figures: { tax_amount: number; total: number }) {
    const { summary } = await shop.owner.post('/api/tax/preview', { items: cart, ...delivery, ...discount }).ok();
    const { bill } = await shop.owner.get(`/api/bills/${id}`).ok();
    expect([summary, bill.order, bill]).toMatchObject([figures, figures, figures]);
    // Works out the components from the bill and its order lines, as a check that the itemised tax
    // adds up to the same amount as the summary.
    const printed = resolveTaxComponents({ ...bill, items: bill.order.items });
    expect(printed).toEqual([{ title: 'VAT', rate: 10, amount: figures.tax_amount }]);
  }

  // 50.00 of goods, with 2.00 added to the soup, 2.00 within the wine and 0.41 added to the delivery.
  await expectAgreement({}, { tax_amount: 4.41, total: 56.46 });
  await shop.owner.post(`/api/bills/${id}/discount`, { type: 'percentage', value: 7 }).ok();
  // Seven percent off leaves 46.50 of goods, with 1.86 of tax on the soup and 1.86 within the
  // wine. The delivery keeps its 0.41, so the total is 46.50 + 1.86 + 4.05 + 0.41.
  await expectAgreement({ discount_type: 'percentage', discount_value: 7 }, { tax_amount: 4.13, total: 52.82 });
});

// The exact taxes are 0.345 and 0.105, which round up to 0.35 and 0.11. Taken from the noisy
// products they would fall just short of the half and lose a cent.
it.each([
  // 3 × 1.15 is held as 3.4499999999999997, and 3 × 0.70 as 2.0999999999999996.
  { price: 1.15, quantity: 3, percentOff: 0, tax_amount: 0.35 },
  { price: 0.7, quantity: 3, percentOff: 50, tax_amount: 0.11 },
])('taxes $quantity × $price less $percentOff percent as the amount that it is', async (sale) => {
  const { price, quantity, percentOff, tax_amount } = sale;
  // Sets the cap to 50 so that the larger discount of the second case is within what the shop
  // allows.
  await shop.owner.put('/api/settings/discount', { discount_max_percentage: 50 }).ok();
  const items = [line(await addProduct(shop.owner, { price, tax_category_id: TAXED }), quantity)];
  const discount = { discount_type: 'percentage', discount_value: percentOff };
  const { summary } = await shop.owner.post('/api/tax/preview', { items, ...discount }).ok();
  const { id } = await placeOrder(shop.owner, items);
  const { order } = await shop.owner.patch(`/api/orders/${id}/discount`, discount).ok();
  // The order's subtotal is expected to equal the raw product, noise included; only the tax is
  // cleaned up before rounding.
  expect([summary, order]).toMatchObject([{ tax_amount }, { tax_amount, subtotal: price * quantity }]);
});

// A discount of 2.75 leaves 24.80, and 2.48 of tax makes 27.28. If one side rounded to 2.76, its
// total would be 27.27 and the customer would be quoted a different price.
it('quotes the discount that the order then gets, also on an exact half', async () => {
  const items = [line(await addProduct(shop.owner, { price: 27.55, tax_category_id: TAXED }))];
  const discount = { discount_type: 'percentage', discount_value: 10 };
  const { summary } = await shop.owner.post('/api/tax/preview', { items, ...discount }).ok();
  const { id } = await placeOrder(shop.owner, items);
  const { order } = await shop.owner.patch(`/api/orders/${id}/discount`, discount).ok();
  // As a double, 2.755 lies just below the half.
  expect([summary, order]).toMatchObject(Array(2).fill({ discount_amount: 2.75, total: 27.28 }));
});

it('taxes what a large discount leaves of a line, and a charge that a till added up, without their noise', async () => {
  const hamper = await addProduct(shop.owner, { price: 100.05, tax_category_id: TAXED });
  const taxOn = async (cart: object) => (await shop.owner.post('/api/tax/preview', cart).ok()).summary.tax_amount;
  // 100.05 - 100 comes out slightly below 0.05 as a double. The tax on 0.05 is exactly half a cent
  // and rounds up to 0.01, whereas the noisy remainder would give 0.
  expect(await taxOn({ items: [line(hamper, 1, { discount_amount: 100 })] })).toBe(0.01);
  // The soup bears 1.00. The charge arrives as 3.4499999999999997 and must be taxed as 3.45,
  // giving 0.345 and so 0.35.
  expect(await taxOn({ items: [line(soup)], delivery_charge: 3 * 1.15 })).toBe(1.35);
});

it('keeps an open order with a taxed charge changeable when its category is renamed, and when that is undone', async () => {
  const delivery = { type: 'delivery', delivery_address: 'Elm St 1', delivery_charge: 5 };
  const untaxed = [line(await addProduct(shop.owner, { price: 1, tax_category_id: null }))];
  const order = await placeOrder(shop.owner, untaxed, delivery);
  const done = await sell(shop.owner, untaxed, delivery);
  // An empty customer change alters nothing itself but makes the server work the open order out
  // again under the tax setup now in force.
  const change = async () => (await shop.owner.patch(`/api/orders/${order.id}/customer`, {}).ok()).order;

  await shop.owner.post('/api/tax-packs/manual-config', manualTaxForm({ Full: 20, Reduced: 5 })).ok();
  // The category that the charge was placed with is gone, and the order moves to the first one of
  // the new form: 20 percent of 5 is 1. Packaging was never charged and stays without a category.
  expect(await change()).toMatchObject({
    tax_amount: 1,
    delivery_tax_category_id: 'full',
    packaging_tax_category_id: null,
  });
  // A completed sale keeps the category it was sold with, even though the current setup no longer
  // has it.
  expect((await shop.owner.get(`/api/orders/${done.order.id}`).ok()).order.delivery_tax_category_id).toBe(TAXED);
  // The same two categories in the other order. The charge must stay on full by its id; going by
  // position would move it to reduced and give 0.25.
  await shop.owner.post('/api/tax-packs/manual-config', manualTaxForm({ Reduced: 5, Full: 20 })).ok();
  expect(await change()).toMatchObject({ tax_amount: 1 });
  await enableTax(shop.owner);
  await shop.owner.post('/api/tax-packs/manual-us/rollback').ok();
  // Enabling the first setup again and rolling it back makes the order lose its category once
  // more. This time the form in force lists Reduced first, so the charge bears 5 percent of 5.
  expect(await change()).toMatchObject({ tax_amount: 0.25, delivery_tax_category_id: 'reduced' });
});

it.each(['rollback', 'activation'])('goes on selling when a rename is undone by %s', async (road) => {
  const { version_id } = await enableTax(shop.owner);
  await shop.owner.post('/api/tax-packs/manual-config', manualTaxForm({ Full: 20 })).ok();
  const water = await addProduct(shop.owner, { price: 1, tax_category_id: null });
  // Rolling back and activating the earlier version by its id should lead to the same state. The
  // id is encoded so that it stays a single path segment.
  const path = road === 'rollback' ? 'rollback' : `versions/${encodeURIComponent(version_id)}/activate`;
  await shop.owner.post(`/api/tax-packs/manual-us/${path}`).ok();

  // The soup and the delivery bear 10 % again, and the water still bears nothing.
  const delivery = { type: 'delivery', delivery_address: 'Elm St 1', delivery_charge: 5 };
  // 1.00 on the soup and 0.50 on the delivery. Had the water picked up a category on the way back,
  // the tax would be 1.60.
  expect(await placeOrder(shop.owner, [line(soup), line(water)], delivery)).toMatchObject({ tax_amount: 1.5 });
});

it('taxes a line under the version that it was sold with, and a new line under the new one', async () => {
  const order = await placeOrder(shop.owner, [line(soup, 4)]);
  await enableTax(shop.owner, { rate: 20 });
  const quarterOff = { discount_type: 'percentage', discount_value: 25 };
  // The discount makes the old line be worked out again after the rate has changed: 30 is left of
  // 40 and still bears 10 percent. The soup added next bears 20 percent, so the total is 30 + 3 +
  // 10 + 2.
  await shop.owner.patch(`/api/orders/${order.id}/items/${order.items[0].id}/discount`, quarterOff).ok();
  await shop.owner.post(`/api/orders/${order.id}/items`, { items: [line(soup)] }).ok();
  expect(await billOrder(shop.owner, order)).toMatchObject({
    total: 45,
    tax_breakdown: [
      { rate: 10, amount: 3 },
      { rate: 20, amount: 2 },
    ],
  });
});

it('keeps every tax of a sale on the receipt and in the reports when a line is refunded', async () => {
  const { owner } = shop;
  await owner.post('/api/tax-packs/manual-config', manualTaxForm({ Full: 20, Food: 5 })).ok();
  const wine = await addProduct(owner, { price: 30, tax_category_id: 'full' });
  const bread = await addProduct(owner, { price: 10, tax_category_id: 'food' });
  await openShift(owner);
  const delivery = { type: 'delivery', delivery_address: 'Elm St 1', delivery_charge: 5 };
  const { order, bill } = await sell(owner, [line(wine), line(bread)], delivery);
  // Refunds the wine, which shares its rate with the delivery. The figures below stay those of the
  // full sale, so the refund must not be taken off the tax rows.
  await refund(shop, { bill_id: bill.id, order_item_id: order.items[0].id });

  // 6.00 on the wine and 1.00 on the delivery; 0.50 on the bread.
  const taxes = [
    { title: 'VAT', rate: 5, amount: 0.5 },
    { title: 'VAT', rate: 20, amount: 7 },
  ];
  const { bill: reprinted } = await owner.get(`/api/bills/${bill.id}`).ok();
  expect(resolveTaxComponents({ ...reprinted, items: reprinted.order.items })).toEqual(taxes);
  expect((await report(owner, 'tax-components')).taxComponents.components).toEqual(taxes);
  // The commas at both ends pin whole fields: rate, net, tax and gross. The 35 is the wine at 30
  // plus the delivery at 5.
  expect(await csvPart(owner, 'taxes')).toEqual([
    expect.stringContaining(',VAT,20,35,7,42,'),
    expect.stringContaining(',VAT,5,10,0.5,10.5,'),
  ]);
  await closeShift(owner);
  expect((await closeDay(owner)).tax_components).toEqual(taxes);
});

it('reports whole cents of each tax when a line of a discounted bill is refunded', async () => {
  const { owner } = shop;
  await owner.post('/api/tax-packs/manual-config', manualTaxForm({ Full: 20, Half: 10, Food: 5 })).ok();
  const wine = await addProduct(owner, { price: 10.05, tax_category_id: 'full' });
  const pie = await addProduct(owner, { price: 10.05, tax_category_id: 'half' });
  const stew = await addProduct(owner, { price: 10.2, tax_category_id: 'food' });
  await owner.put('/api/settings/discount', { discount_max_percentage: 50 }).ok();
  await openShift(owner);
  const order = await placeOrder(owner, [line(wine), line(pie), line(stew)]);
  // Halving the bill puts each tax on half a cent, and it has to happen before billing so that the
  // bill carries the discounted amounts.
  await owner.patch(`/api/orders/${order.id}/discount`, { discount_type: 'percentage', discount_value: 50 }).ok();
  const bill = await payBill(owner, await billOrder(owner, order));
  // The refunded stew is the line with the 5 percent tax, the one that gives up the cent. Its
  // share must still read 0.25 afterwards, in the report and in the closing alike.
  await refund(shop, { bill_id: bill.id, order_item_id: order.items[2].id });

  // Half of 2.01, 1.01 and 0.51 is 1.77 in all, so one tax bears a cent less than its own half rounded up.
  const taxes = [
    { title: 'VAT', rate: 20, amount: 1.01 },
    { title: 'VAT', rate: 10, amount: 0.51 },
    { title: 'VAT', rate: 5, amount: 0.25 },
  ];
  expect((await report(owner, 'tax-components')).taxComponents.components).toEqual(taxes);
  await closeShift(owner);
  expect((await closeDay(owner)).tax_components).toEqual(taxes);
});

// A zero rate adds nothing to the tax amounts, so a lost base would go unnoticed there. The export
// is where it shows, as a row with a net of 4 and a tax of 0.
it('keeps the zero-rated base of a guest check whose lines are all refunded', async () => {
  const { owner } = shop;
  await owner.post('/api/tax-packs/manual-config', manualTaxForm({ Full: 20, Free: 0 })).ok();
  const wine = await addProduct(owner, { price: 30, tax_category_id: 'full' });
  const book = await addProduct(owner, { price: 4, tax_category_id: 'free' });
  await shop.set({ split_checks_enabled: true });
  await openShift(owner);
  const { table } = await owner.post('/api/tables', { number: 'T1' }).ok();
  const order = await placeOrder(owner, [line(wine), line(book)], { type: 'dine_in', table_id: table.id });
  // One check for each line: the wine on the first, the book on the second. The refund below
  // relies on the bills coming back in this order and empties the second check completely.
  const checks = order.items.map(({ id }: Json) => ({ items: [{ order_item_id: id, quantity: 1 }] }));
  const { bills } = await owner.post(`/api/bills/${(await billOrder(owner, order)).id}/split-check`, { checks }).ok();
  for (const check of bills) await payBill(owner, check);
  await refund(shop, { bill_id: bills[1].id, order_item_id: order.items[1].id });
  expect(await csvPart(owner, 'taxes')).toEqual([
    expect.stringContaining(',VAT,20,30,6,36,'),
    expect.stringContaining(',VAT,0,4,0,4,'),
  ]);
});
