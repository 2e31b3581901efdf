import { beforeEach, describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { on } from '../../src/shop/events.ts';
import { listPriceExceptions } from '../../src/shop/orders/price-overrides.ts';
import { enableStampCard, giveStamps } from '../support/customers.ts';
import { addAddonGroup, addProduct, createMenu, type Menu } from '../support/menu.ts';
import { rows } from '../support/rows.ts';
import { line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { stockOf } from '../support/stock.ts';
import { enableTax } from '../support/tax.ts';
import { addCustomerRow, auditOf, configureCharges, saleTables } from './stored.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

let changes: unknown[] = [];
on('orderChanged', ({ change }) => changes.push(change));
beforeEach(() => {
  changes = [];
});

const post = (body: object, headers?: Record<string, string>) =>
  shop.owner.post('/api/orders', { type: 'takeaway', items: [line(menu.cake)], ...body }, headers);

describe('pricing', () => {
  it('prices variants, add-ons, measures, charges and taxes from the catalog', async () => {
    await enableTax(shop.owner, { charges: ['service_charge'] });
    await configureCharges(shop.owner);
    const addons = [{ id: menu.shot.id, quantity: 2, price: 0, name: 'Free' }, { id: menu.oatMilk.id }];
    const order = await placeOrder(
      shop.owner,
      [line(menu.latte, 2, { id: 42, variant_id: menu.large.id, addons, unit_price: 0 }), line(menu.beans, 0.25)],
      { type: 'dine_in', service_charge: 99, packaging_charge: '1.00' },
    );

    // 2 × (6 + 2 + 0.50) + 5 = 22; service 2.20; tax 10 % of both; the typed packaging charge is not taxed.
    expect(order).toMatchObject({
      order_number: 'ORD-20260310-0001',
      status: 'pending',
      user_id: shop.owner.id,
      subtotal: 22,
      service_charge: 2.2,
      packaging_charge: 1,
      tax_amount: 2.42,
      tax_breakdown: [{ title: 'VAT', rate: 10, amount: 2.42 }],
      total: 27.62,
      round_off: 0,
    });
    expect(order.items[0]).toMatchObject({
      unit_price: 6,
      subtotal: 17,
      total: 18.7,
      edit_version: 0,
      variant_selection: { id: menu.large.id, name: 'Large', price: 6 },
      addons: [
        { name: 'Extra shot', price: 1, quantity: 2 },
        { name: 'Oat milk', price: 0.5, quantity: 1 },
      ],
    });
    expect(order.tax_snapshot.map((snapshot: typeof order) => snapshot.lines[0].lineId)).toEqual([
      'line-0001:42',
      `line-0002:${menu.beans.id}`,
      'charge:service_charge',
    ]);
    expect([auditOf(order), changes]).toEqual([[], ['order.created']]);
  });

  it('follows the cashier’s charge choices, inclusive tax and the online price', async () => {
    await enableTax(shop.owner, { inclusive: true });
    await configureCharges(shop.owner);
    const totalOf = async (body: object) =>
      (await placeOrder(shop.owner, [line(menu.latte, 1, { variant_id: menu.large.id })], { ...body })).total;

    expect(await totalOf({ type: 'dine_in' })).toBe(6.6);
    expect(await totalOf({ type: 'dine_in', waived_charge_ids: ['service_charge'] })).toBe(6);
    expect(await totalOf({ opted_in_charge_ids: ['bag'] })).toBe(6.5);
    expect(await totalOf({ type: 'online', online_platform: ' Eats ' })).toBe(7);
    expect(await totalOf({ type: 'online', online_platform: '  ' })).toBe(6);
  });

  it('lets only the owner override a price, and reports the line as an exception', async () => {
    const items = [line(menu.sandwich, 2, { price_override: { price: '7.345', reason: ' Regular ' } })];
    const refused = await (await shop.as('manager')).post('/api/orders', { type: 'takeaway', items });
    expect(refused).toMatchObject({ status: 403, body: { error: 'Only the owner can override item prices' } });

    const order = await placeOrder(shop.owner, items);
    expect(order).toMatchObject({ total: 14.7, items: [{ price_overridden: 1, original_unit_price: 10 }] });
    expect(auditOf(order)).toEqual([
      ['item_price_overridden', { original_unit_price: 10, new_unit_price: 7.35, reason: 'Regular' }],
    ]);
    expect(listPriceExceptions('2026-03-10 12:00:00', '2026-03-10 12:00:01')).toMatchObject([
      { order_number: order.order_number, billed_unit_price: 7.35, changed_by_name: 'Olive Owner' },
    ]);
    expect(listPriceExceptions('2026-03-10 11:00:00', '2026-03-10 12:00:00')).toEqual([]);
  });

  it('gives one unit with its add-ons as the stamp gift, once an order', async () => {
    addCustomerRow('ada', 'Ada');
    await enableStampCard(shop.owner);
    const gift = line(menu.coffee, 3, { stamp_reward: true, addons: [{ id: menu.oatMilk.id }] });
    const codeOf = async (body: object) => (await post({ items: [gift], customer_id: 'ada', ...body })).body.code;
    expect(await codeOf({})).toBe('STAMPS_NOT_ENOUGH');
    await giveStamps(shop.owner, { id: 'ada' }, 5);
    expect(await codeOf({ customer_id: null })).toBe('STAMPS_CUSTOMER_REQUIRED');
    expect(await codeOf({ items: [gift, gift] })).toBe('STAMPS_ALREADY_REWARDED');
    const waiter = await shop.as('server');
    const byWaiter = await waiter.post('/api/orders', { type: 'takeaway', customer_id: 'ada', items: [gift] });
    expect(byWaiter).toMatchObject({ status: 403, body: { code: 'STAMPS_GIFT_FORBIDDEN' } });

    const order = await placeOrder(shop.owner, [gift], { customer_id: 'ada' });
    expect(order).toMatchObject({ total: 9, items: [{ discount_amount: 4.5, subtotal: 9 }] });
    expect(await codeOf({})).toBe('STAMPS_NOT_ENOUGH');
  });
});

describe('what an order touches', () => {
  it('draws the pool, the add-on pools and the recipe, also below zero', async () => {
    const { supply } = await shop.owner
      .post('/api/supplies', { name: 'Cups', base_unit: 'each', stock_quantity: 10 })
      .ok();
    sql('UPDATE supplies SET takeaway_only = 1').run();
    const items = [{ supply_id: supply.id, quantity: 1, unit: 'each' }];
    await shop.owner.put(`/api/recipes/product/${menu.coffee.id}`, { items }).ok();
    const coffee = line(menu.coffee, 3, { addons: [{ id: menu.oatMilk.id, quantity: 2 }] });

    const order = await placeOrder(shop.owner, [coffee, line(menu.cake, 21)]);
    await placeOrder(shop.owner, [line(menu.coffee)], { type: 'dine_in' });
    expect([
      stockOf('products', menu.cake.id),
      stockOf('addons', menu.oatMilk.id),
      stockOf('supplies', supply.id),
    ]).toEqual([-1, 44, 7]);
    expect(order.items).toMatchObject([
      { recipe_snapshot: { components: [{ quantity: 3 }] }, inventory_deducted_quantity: 0 },
      { inventory_product_id: menu.cake.id, inventory_deducted_quantity: 21, ingredient_cost: 42 },
    ]);
  });

  it('seats a dine-in order, which takes the customer of a reservation', async () => {
    addCustomerRow('ada', 'Ada');
    sql("INSERT INTO tables (id, number, status, reservation_customer_id) VALUES ('t1', '1', 'reserved', 'ada')").run();
    sql('UPDATE products SET tags = ? WHERE id = ?').run('["sweet","constructor",""]', menu.cake.id);
    const statusOfTable = () => rows('SELECT status FROM tables')[0].status;

    expect((await post({ table_id: 't1' }).ok()).order.customer_id).toBeNull();
    expect(statusOfTable()).toBe('reserved');
    const seated = await placeOrder(shop.owner, [line(menu.cake, 2), line(menu.cake)], {
      type: 'dine_in',
      table_id: 't1',
    });
    expect([seated.customer_id, statusOfTable()]).toEqual(['ada', 'occupied']);
    expect(rows('SELECT tag_counts FROM customers')).toEqual([{ tag_counts: '{"sweet":3,"constructor":3}' }]);
  });

  it('keeps the courier’s details on delivery orders only', async () => {
    sql("INSERT INTO payment_methods (id, name, is_active) VALUES (7, 'Bank Transfer', 1), (8, 'Pending', 1)").run();
    const sent = { delivery_address: ' 1 Elm St ', delivery_note: 'Ring', expected_payment_method: 'bank transfer' };
    const orderOf = async (body: object) => (await post({ type: 'delivery', ...sent, ...body }).ok()).order;

    expect(await orderOf({})).toMatchObject({ delivery_note: 'Ring', expected_payment_method: 'Bank Transfer' });
    expect(await orderOf({ expected_payment_method: ' CARD ' })).toMatchObject({ expected_payment_method: 'card' });
    expect(await orderOf({ expected_payment_method: 'pending', expected_payment_method_id: 8 })).toMatchObject({
      expected_payment_method: 'Pending',
      expected_payment_method_id: 8,
    });
    expect(await orderOf({ type: 'takeaway', expected_payment_method: 5 })).toMatchObject({
      delivery_address: '1 Elm St',
      delivery_note: null,
      expected_payment_method: null,
    });
  });

  it('holds back a scheduled pay-first order: no stock, an unpaid bill and a ticket', async () => {
    const items = [line(menu.cake), line(menu.coffee, 1, { addons: [{ id: menu.oatMilk.id }] })];
    const body = { items, dispatch_policy: 'on_payment', scheduled_for: '2026-03-10T18:30' };
    const first = await post(body, { 'Idempotency-Key': 'k' });

    expect(first).toMatchObject({ status: 201, body: { qr_payload: 'HARBRIN-TICKET:ORD-20260310-0001' } });
    expect(first.body.qr_data_url).toMatch(/^data:image\/png;base64,/);
    expect(first.body).not.toHaveProperty('bill');
    expect(first.body.order).toMatchObject({ release_status: 'scheduled', scheduled_for: '2026-03-10T22:30:00.000Z' });
    expect(rows("SELECT * FROM inventory_movements WHERE movement_type = 'sale'")).toEqual([]);
    expect(rows('SELECT balance, payment_status FROM bills')).toEqual([{ balance: 9.5, payment_status: 'unpaid' }]);
    expect(auditOf(first.body.order).map(([action]) => action)).toEqual(['order_scheduled', 'order_sent_to_payment']);
    expect(await post(body, { 'Idempotency-Key': 'k' })).toMatchObject({ status: 200, body: first.body });
    expect(changes).toEqual(['order.sent_to_payment']);
  });
});

describe('exactly once', () => {
  it('makes one order of parallel sendings, and replays it although the menu has changed', async () => {
    const send = (body = {}) => post(body, { 'Idempotency-Key': 'sale-1' });
    const replies = await Promise.all([send(), send(), send()]);
    sql('UPDATE products SET is_active = 0').run();
    replies.push(await send());

    expect(replies.map(({ status }) => status).sort()).toEqual([200, 200, 200, 201]);
    expect(new Set(replies.map(({ bytes }) => bytes.toString())).size).toBe(1);
    expect([stockOf('products', menu.cake.id), changes]).toEqual([19, ['order.created']]);
    expect(await send({ guest_count: 2 })).toMatchObject({
      status: 409,
      body: { error: 'Idempotency-Key was already used for a different order request' },
    });
  });

  it('keeps keys apart by user, except those from before that was so', async () => {
    const cashier = await shop.as('cashier');
    const send = (by: typeof cashier, key = 'k') =>
      by.post('/api/orders', { type: 'takeaway', items: [line(menu.tea)] }, { 'Idempotency-Key': key });
    await send(shop.owner);
    expect((await send(cashier)).status).toBe(201);

    sql("UPDATE order_idempotency SET user_id = 'legacy', idempotency_key = 'old' WHERE user_id = ?").run(
      shop.owner.id,
    );
    expect(await send(cashier, 'old')).toMatchObject({ status: 200, body: { order: { id: 1 } } });
    sql("UPDATE order_idempotency SET response_json = '{'").run();
    expect(await send(cashier)).toMatchObject({
      status: 500,
      body: { error: 'Stored order response is invalid', reason_code: 'persistence.failed', outcome: 'not_applied' },
    });
  });
});

describe('refusals', () => {
  it('refuses a bad request with its reason, and leaves nothing behind', async () => {
    const last = (item: unknown) => ({ items: [line(menu.cake), item] });
    const delivery = (body: object) => ({ type: 'delivery', ...body });
    const overridden = (price: unknown, reason: string) =>
      last(line(menu.tea, 1, { price_override: { price, reason } }));
    const cases: [body: object, error: string, status?: number][] = [
      [{ items: [], type: 'x' }, 'At least one item is required'],
      [{ items: Array(201).fill({}) }, 'A maximum of 200 items is allowed per request'],
      [{ type: 'x' }, 'Valid type is required (dine_in, takeaway, delivery, online)'],
      [{ dispatch_policy: '' }, 'Valid dispatch_policy is required (immediate, on_payment)'],
      [delivery({ dispatch_policy: 'on_payment' }), 'Multi-counter payment flow is not supported for delivery orders'],
      [{ checkout_stage: 'building' }, "Invalid checkout_stage: expected 'paid' for dispatch_policy 'immediate'"],
      [{ guest_count: 2.5 }, 'guest_count must be a whole number between 1 and 99'],
      [{ delivery_charge: '-1' }, 'delivery charge must be a non-negative finite amount'],
      [{ delivery_charge: '0x10' }, 'delivery charge is invalid'],
      [{ delivery_charge: `0.${'1'.repeat(60_000)}` }, 'delivery charge is invalid'],
      [{ waived_charge_ids: [1] }, 'waived_charge_ids and opted_in_charge_ids must be arrays of charge ids'],
      [{ external_order_id: 7 }, 'external_order_id must be a string'],
      [{ table_id: {} }, 'table_id must be a string'],
      [{ special_instructions: 'x'.repeat(201) }, 'Order notes exceed maximum length of 200 characters'],
      [delivery({ expected_payment_method_id: '7' }), 'expected_payment_method_id must be a positive integer'],
      [
        delivery({ expected_payment_method: 'wallet' }),
        'expected_payment_method must be unknown, pending, cash, card, or an active payment method',
      ],
      [last(null), 'Invalid order item'],
      [last(line(menu.tea, 1, { special_instructions: [] })), 'special_instructions must be a string'],
      [
        last(line(menu.tea, 1, { special_instructions: '😀'.repeat(51) })),
        'Item notes exceed maximum length of 100 characters',
      ],
      [last(line({ id: 'gone' })), 'Product gone not found', 404],
      [last(line(menu.latte)), 'A variant must be selected for Latte'],
      [last(line(menu.tea, 0)), 'Invalid quantity for Tea: must be a positive number'],
      [last(line(menu.tea, 1.5)), 'Invalid quantity for Tea: fractional quantities are not allowed'],
      [last(line(menu.beans, 0.1235)), 'Invalid quantity for Beans: use at most 3 decimal places'],
      [overridden(true, ''), 'price must be a non-negative number'],
      [overridden(0, ' '), 'A reason is required for a price override'],
      [{ delivery_charge: 1e15 }, 'Order total exceeds the supported currency precision'],
    ];
    const before = saleTables();
    for (const [body, error, status = 400] of cases) {
      expect(await post(body), error).toMatchObject({ status, body: { error, operation: 'order.create' } });
    }
    expect([saleTables(), changes]).toEqual([before, []]);
    expect((await post(last(line(menu.beans, 1.005))).ok()).order.order_number).toBe('ORD-20260310-0001');
  });

  it('explains a refusal under the till’s operation id', async () => {
    const id = '3F2504E0-4F89-41D3-9A0C-0305E82C3301';
    expect((await post({ items: [line(menu.tea, 1, { quantity: '2' })] }, { 'x-operation-id': id })).body).toEqual({
      error: 'Invalid quantity for Tea: must be a positive number',
      reason_code: 'order.quantity_invalid',
      operation: 'order.create',
      stage: 'validation',
      classification: 'expected_rejection',
      outcome: 'not_applied',
      correlation_id: id,
      code: 'quantity_invalid',
    });
    sql('UPDATE categories SET is_active = 0').run();
    expect((await post({})).body).toMatchObject({ error: 'Product "Cake" is not available', stage: 'validation' });
  });

  it('holds add-ons to the rules of the product’s and the category’s groups', async () => {
    const addons = [{ name: 'Hot', price: 0 }];
    const sauce = await addAddonGroup(shop.owner, { name: 'Sauce', is_required: true, max_selection: 1, addons });
    sql('INSERT INTO category_addon_groups (category_id, addon_group_id) VALUES (?, ?)').run(menu.food.id, sauce.id);
    const wrap = await addProduct(shop.owner, { category_id: menu.food.id });
    const hot = { id: sauce.addons[0].id };
    const answerTo = async (addons?: object[]) => (await post({ items: [line(wrap, 1, { addons })] })).body;

    expect(await answerTo()).toEqual({ error: 'Selection for group "Sauce" requires at least 1 item(s)' });
    expect(await answerTo([{ ...hot, quantity: 2 }])).toEqual({
      error: 'Add-on group "Sauce" does not allow multiple quantities',
    });
    expect(await answerTo([hot, hot])).toEqual({
      error: 'Total add-on quantity for group "Sauce" exceeds maximum allowed (1)',
    });
    expect(await answerTo([{ id: menu.shot.id }])).toEqual({
      error: 'Add-on "Extra shot" is not available for this product',
    });
    expect(await answerTo([{ id: 'x' }])).toEqual({ error: 'Add-on "x" was not found' });
    expect(await answerTo([{ ...hot, quantity: 0 }])).toMatchObject({ reason_code: 'validation.rejected' });
    expect(await answerTo([hot])).toHaveProperty('order');

    sql('UPDATE addon_groups SET is_active = 0').run();
    expect(await answerTo([hot])).toEqual({ error: 'Add-on "Hot" is not available' });
    expect(await answerTo()).toHaveProperty('order');
  });

  it('limits the writes that a tunnel relays, never those of the shop’s own network', async () => {
    const statusesOf = async (headers = {}) => {
      const replies = await Promise.all(Array.from({ length: 61 }, () => post({ items: [] }, headers)));
      return replies.map(({ status }) => status).filter((status) => status !== 400);
    };
    expect(await statusesOf()).toEqual([]);
    expect(await statusesOf({ 'x-forwarded-for': '192.168.1.20' })).toEqual([]);
    expect(await statusesOf({ 'x-forwarded-for': '203.0.113.9' })).toEqual([429]);
    expect((await (await shop.as('chef')).post('/api/orders', {})).status).toBe(403);
  });
});
