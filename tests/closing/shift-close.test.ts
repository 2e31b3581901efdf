import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { closePreview } from '../../src/shop/closing/shift-close.ts';
import { on } from '../../src/shop/events.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { rowCounts } from '../support/rows.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, stockOf } from '../support/stock.ts';
import { storeBill, storeDayClose } from '../support/stored-rows.ts';
import { enableTax } from '../support/tax.ts';
import { refund } from './worked-day.ts';

const shop = useShop();
const close = (id: unknown, body: object, by = shop.owner) => by.post(`/api/cash-sessions/${id}/close`, body);
const preview = () => shop.owner.get('/api/cash-sessions/current/close-preview');
const listed = async () => (await report(shop.owner, 'shift-closures')).shifts;
const movements = () =>
  sql(
    `SELECT movement_type, amount_cents, reason FROM cash_drawer_movements WHERE movement_type != 'opening_float'`,
  ).all();

describe('closing a shift', () => {
  it('refuses in order, explains itself, and announces only the close that stands', async () => {
    const announced = vi.fn();
    on('shiftClosed', announced);
    const { id } = await openShift(await shop.as('cashier', 'ann'), 1000);
    const bob = await shop.as('cashier', 'bob');
    const count = { counted_cash_cents: 1000 };
    for (const [reply, status, display_code] of [
      [await close('1.5', {}), 400, 'session_id_invalid'],
      [await close(99, { counted_cash_cents: '1000' }), 400, 'counted_cash_invalid'],
      [await close(99, { ...count, handover_cents: null }), 400, 'handover_not_enabled'],
      [await close(99, { ...count, handover_cents: 0 }), 404, 'session_unavailable'],
      [await close(id, count, bob), 403, 'session_owner_required'],
    ] as const) {
      expect(reply).toMatchObject({ status, body: { display_code, operation: 'cash.session.close' } });
    }
    expect((await close(id, { counted_cash_cents: 800, confirm_shortage: 'true' })).body).toEqual({
      error: 'The counted cash is less than expected',
      code: 'counted_below_expected',
      expected_cash_cents: 1000,
    });

    const { closure_id } = await closeShift(await shop.as('manager'), 800, {
      notes: `  SYSTEM AUTO-CLOSE${'x'.repeat(600)}`,
    });
    expect(await listed()).toMatchObject([
      {
        z_number: 1,
        variance_cents: -200,
        closed_by_name: 'manager',
        notes: `—   SYSTEM AUTO-CLOSE${'x'.repeat(481)}`,
      },
    ]);
    expect((await close(id, count)).body.display_code).toBe('session_already_closed');
    expect(announced.mock.calls).toEqual([[{ sessionId: id, closureId: closure_id }]]);
    expect(await preview()).toMatchObject({ status: 404, body: { display_code: 'session_unavailable' } });
  });

  it('books what was taken from the change money', async () => {
    const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner))]);
    await openShift(shop.owner);
    await refund(shop, bill, { amount: 5 });
    expect(await closeShift(shop.owner, 0)).toMatchObject({ expected_cash_cents: 0, variance_cents: 0 });
    expect(movements()).toEqual([{ movement_type: 'pay_in', amount_cents: 500, reason: 'Taken from change money' }]);
  });

  it.each([
    [5000, { handover_cents: 4000, counted_cash_cents: 1000, expected_cash_cents: 1000, variance_cents: 0 }],
    [800, { handover_cents: 0, counted_cash_cents: 800, expected_cash_cents: 5000, variance_cents: -4200 }],
  ])('hands over what a count of %i has above the float', async (counted, result) => {
    upsertSettings({ cash_handover_at_close: 'true' });
    await openShift(shop.owner, 1000);
    await sell(shop.owner, [line(await addProduct(shop.owner, { price: 40 }))]);
    expect(await closeShift(shop.owner, counted, { handover_cents: 1 })).toMatchObject(result);
  });

  it('writes nothing when it fails after the handover, or the day is closed', async () => {
    upsertSettings({ cash_handover_at_close: 'true' });
    const { id } = await openShift(shop.owner);
    getDatabase().exec(
      `CREATE TEMP TRIGGER broken BEFORE UPDATE ON cash_sessions BEGIN SELECT RAISE(ABORT, 'no'); END`,
    );
    const failed = await close(id, { counted_cash_cents: 100 });
    getDatabase().exec('DROP TRIGGER broken');
    expect(failed).toMatchObject({ status: 500, body: { error: 'Failed to close shift', outcome: 'not_applied' } });
    expect([movements(), rowCounts('cash_closures')]).toEqual([[], [0]]);

    storeDayClose(shop.owner.id);
    expect(sqlValue('SELECT z_number FROM cash_closures').get()).toBe(1);
    expect((await close(id, { counted_cash_cents: 100 })).body).toEqual({ error: 'This day is already closed' });
  });

  it('counts a stamped line however old its bill, and keeps the date of its opening', async () => {
    const { id } = await openShift(shop.owner);
    const longAgo = '2025-01-01 10:00:00';
    storeBill([{ method: 'CASH', amount: 7, cash_session_id: id }], { created_at: longAgo, paid_at: longAgo });
    expect((await preview()).body.reconcile).toMatchObject({
      expected: { cash_sales_cents: 700 },
      checks: [{ kind: 'cash', amount_cents: 700, at: longAgo, cashier_name: null }],
    });
    clock.advance({ days: 1 });
    const { closure_id } = await closeShift(shop.owner);
    expect(await report(shop.owner, `shift-closures/${closure_id}/reconcile`)).toMatchObject({
      expected: { cash_sales_cents: 700, expected_cash_cents: 700 },
      hints: [],
    });
    expect((await report(shop.owner, 'shift-closures?to=2026-03-10')).shifts).toHaveLength(1);
  });

  it('has the taxes of the bills in its takings when shifts change within a second', async () => {
    const [cake, tea] = [await addProduct(shop.owner, { name: 'Cake' }), await addProduct(shop.owner, { name: 'Tea' })];
    await enableTax(shop.owner);
    const taxed = (id: number) =>
      sqlValue<string>('SELECT tax_components_json FROM cash_closures WHERE id = ?').get(id);
    await openShift(shop.owner);
    const shared = await billOrder(shop.owner, await placeOrder(shop.owner, [line(tea, 10)]));
    await payBill(shop.owner, shared, [{ method: 'cash', amount: 1 }]);
    clock.advance({ minutes: 1 });
    await sell(shop.owner, [line(cake)]);
    const first = await closeShift(shop.owner);

    await openShift(shop.owner);
    clock.advance({ seconds: 1 });
    expect((await report(shop.owner, 'open-shift/stock')).items_sold).toEqual([]);
    await payBill(shop.owner, shared);
    const second = await closeShift(shop.owner);
    expect([first, second]).toMatchObject([{ gross_collected_cents: 650 }, { gross_collected_cents: 5400 }]);
    expect([first, second].map(({ closure_id }) => JSON.parse(taxed(closure_id) ?? ''))).toMatchObject([
      [{ amount: 0.5 }],
      [{ amount: 5 }],
    ]);
  });

  it('previews the other sections when the takings cannot be read', async () => {
    await openShift(shop.owner, 300);
    // A view of the same name hides the table from this connection, and lacks the role that the takings read.
    getDatabase().exec('CREATE TEMP VIEW users AS SELECT id, name FROM main.users');
    onTestFinished(() => void getDatabase().exec('DROP VIEW temp.users'));
    expect(closePreview()).toMatchObject({
      sales: null,
      expected_cash: { expected_cash_cents: 300 },
      reconcile: { checks: [] },
    });
  });

  it('lists neither a refunded line nor its mirror among the items sold', async () => {
    const [cake, tea] = [await addProduct(shop.owner, { name: 'Cake' }), await addProduct(shop.owner, { name: 'Tea' })];
    await openShift(shop.owner);
    const { order, bill } = await sell(shop.owner, [line(cake), line(tea)]);
    await refund(shop, bill, { order_item_id: order.items[0].id });
    clock.advance({ seconds: 1 });
    const sold = [{ name: 'Tea', quantity: 1, total_cents: 500 }];
    expect((await report(shop.owner, 'open-shift/stock')).items_sold).toEqual(sold);
    const { closure_id } = await closeShift(shop.owner);
    expect((await report(shop.owner, `shift-closures/${closure_id}/stock`)).items_sold).toEqual(sold);
    expect(await report(shop.owner, 'open-shift/stock')).toEqual({ shift: null });
  });
});

describe('taking over the counter', () => {
  const expected = () => shop.owner.get('/api/cash-sessions/handover').ok();

  it('stores every counted line, books those that differ, and shows the count with both shifts', async () => {
    const [scone, bun] = [
      await addStockedProduct(shop.owner, 'Scone', 4),
      await addStockedProduct(shop.owner, 'bun', 10),
    ];
    await addProduct(shop.owner, { name: 'Untracked' });
    expect(await expected()).toMatchObject({
      products: [{ name: 'bun', expected: 10 }, { name: 'Scone' }],
      previous: null,
    });
    const first = await openShift(shop.owner, 900, { opening_cash_counted: true });
    await closeShift(shop.owner);
    clock.advance({ minutes: 1 });

    const handover_counts = [
      { product_id: bun.id, quantity: '10' },
      { product_id: scone.id, quantity: 2.3456 },
    ];
    await openShift(await shop.as('cashier'), 0, { handover_counts });
    clock.advance({ minutes: 1 });
    await closeShift(shop.owner);
    const handover = {
      previous: {
        session_id: first.id,
        cashier_name: 'Olive Owner',
        closed_at: first.opened_at,
        drawer_left_cents: 900,
      },
      counted_by: 'cashier',
      rows: [
        { product_id: bun.id, name: 'bun', expected: 10, counted: 10 },
        { product_id: scone.id, name: 'Scone', expected: 4, counted: 2.346 },
      ],
    };
    expect(await listed()).toMatchObject([
      { handover, handover_next: null },
      { handover: null, handover_next: handover },
    ]);
    expect(stockOf('products', scone.id)).toBe(2.346);
    expect(sqlValue("SELECT product_id FROM inventory_movements WHERE reason = 'Shift handover count'").all()).toEqual([
      scone.id,
    ]);
    // The second shift only typed its float.
    expect((await expected()).previous).toMatchObject({ cashier_name: 'cashier', drawer_left_cents: null });
  });

  it('undoes the whole opening for one bad entry', async () => {
    const { id: product_id } = await addStockedProduct(shop.owner, 'Scone', 4);
    const good = { product_id, quantity: 1 };
    for (const [handover_counts, error] of [
      [{}, 'handover_counts must be an array'],
      [[good, null], 'handover_counts[1] is not a counted product'],
      [[good, good], 'handover_counts[1] repeats a product'],
      [[{ product_id }], 'handover_counts[0].quantity must be zero or more'],
      [[{ product_id, quantity: -1 }], 'handover_counts[0].quantity must be zero or more'],
    ]) {
      const reply = await shop.owner.post('/api/cash-sessions/open', { handover_counts });
      expect([reply.status, reply.body]).toEqual([400, { error }]);
    }
    expect([stockOf('products', product_id), ...rowCounts('cash_sessions')]).toEqual([4, 0]);
  });
});
