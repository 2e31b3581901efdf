/*
 * Exercises the HTTP reads of orders: the filtered list, one order with its details, the two
 * queues and the lookup by ticket. Rows are mostly written straight into the database, which gives
 * the tests exact times and statuses, and the inserted ids are then compared with what the API
 * returns. `idsOf` keeps the server's order, so comparing its result checks sorting as well as
 * filtering. Many expected lists hold the whole result and so rely on no orders being left over
 * from another test.
 */
import { describe, expect, it } from 'vitest';
import { insertRow, sql } from '../../src/db/sql.ts';
import { recordOrderAudit } from '../../src/shop/orders/audit.ts';
import type { Json } from '../support/client.ts';
import { useShop } from '../support/shop.ts';
import { addCustomerRow } from './stored.ts';

const shop = useShop();

/**
 * Orders and bills draw on one counter that is not reset between tests, so generated numbers do
 * not repeat: N-1 may be followed by B-2.
 */
let serial = 0;
const addOrder = (row: object = {}) => insertRow('orders', { order_number: `N-${++serial}`, ...row });
const addBill = (order_id: number, row: object = {}) =>
  insertRow('bills', { bill_number: `B-${++serial}`, order_id, ...row });
const addLine = (order_id: number, status: string) =>
  insertRow('order_items', {
    order_id,
    status,
    product_id: 'p',
    product_name: 'P',
    unit_price: 1,
    subtotal: 1,
    total: 1,
  });

const get = (path: string) => shop.owner.get(`/api/orders${path}`);
const idsOf = async (path: string) => (await get(path).ok()).orders.map(({ id }: Json) => id);

describe('the list', () => {
  it('filters by view, board, status and UTC day', async () => {
    const open = addOrder({ status: 'ready', type: 'dine_in', table_id: 't1', created_at: '2026-03-01 23:59:59' });
    // These two lie one second apart, 24 hours before the test clock's noon on 10 March. Both have
    // a ready line, but the active view and the boards keep only the one at 12:00:00.
    const stale = addOrder({ status: 'completed', created_at: '2026-03-09 11:59:59' });
    const cooking = addOrder({ status: 'completed', created_at: '2026-03-09 12:00:00' });
    const held = addOrder({ release_status: 'scheduled', user_id: shop.owner.id });
    const cancelled = addOrder({ status: 'cancelled' });
    for (const id of [stale, cooking]) addLine(id, 'ready');
    addBill(cooking, { payment_status: 'paid' });
    addBill(open, { payment_status: 'partial', balance: 1 });

    // Newest comes first. Alone, active is a shorthand for several statuses, but within a list it
    // adds nothing, and of a repeated status the first counts. The held order shows under
    // view=active and under board_status=pending, yet not when a board filter and view=active are
    // combined. today=1 overrides end_date, and impossible dates such as 2026-02-29 raise no
    // error.
    const expected = {
      '': [cancelled, held, cooking, stale, open],
      'view=active': [held, cooking, open],
      'status=active&type=dine_in': [open],
      'view=unpaid': [held, stale, open],
      'status=active,pending': [held],
      'status=completed,cancelled&status=ready': [cancelled, cooking, stale],
      'board_status=ready,pending,ready&view=active': [cooking, open],
      'board_status=pending&type=takeaway': [held],
      'board_status=ready&type=takeaway': [cooking],
      [`board_status=ready&before_id=${cooking}`]: [open],
      'today=1&end_date=2026-03-01': [cancelled, held],
      'today=false&start_date=2026-02-29&end_date=2026-03-01': [open],
      'start_date=2026-03-10&end_date=9999-12-31': [cancelled, held],
      'start_date=9999-13-01': [],
      'table_id=t1': [open],
      [`user_id=${shop.owner.id}`]: [held],
    };
    for (const [query, ids] of Object.entries(expected)) expect(await idsOf(`?${query}`), query).toEqual(ids);
    expect((await get('?board_status=ready&per_page=1').ok()).nextCursor).toBe(cooking);

    // With this setting off, line statuses no longer count: `cooking` is itself completed and was
    // listed only for its ready line, while `open` stays by its own status.
    await shop.set({ kds_enabled: 'false' });
    expect([await idsOf('?view=active'), await idsOf('?board_status=ready')]).toEqual([[held, open], [open]]);
    for (const query of ['view=x', 'board_status=', 'board_status=served', 'board_status=ready&board_status=ready']) {
      expect((await get(`?${query}`)).status, query).toBe(400);
    }
  });

  it('keeps the unpaid view true while bills come, move and go', async () => {
    const first = addOrder();
    expect(await idsOf('?view=unpaid')).toEqual([first]);
    const second = addOrder();
    expect(await idsOf('?view=unpaid')).toEqual([second, first]);

    const bill = addBill(first, { payment_status: 'paid' });
    expect(await idsOf('?view=unpaid')).toEqual([second]);
    // Moving the bill changes both orders at once: `second` becomes paid, and `first`, left
    // without a bill, is unpaid again.
    sql('UPDATE bills SET order_id = ? WHERE id = ?').run(second, bill);
    expect(await idsOf('?view=unpaid')).toEqual([first]);
    sql('DELETE FROM bills WHERE id = ?').run(bill);
    expect(await idsOf('?view=unpaid')).toEqual([second, first]);

    // Here the balance decides, not the status text: 1 due with a null status is unpaid, 0 due
    // with status unpaid is settled.
    addBill(first, { payment_status: null, balance: 1 });
    addBill(second, { payment_status: 'unpaid', balance: 0 });
    expect(await idsOf('?view=unpaid')).toEqual([first]);
  });

  it('pages by time and id', async () => {
    // The third order has the highest id but the earliest time, so it must come last; sorting by
    // id alone would put it first.
    const ids = [addOrder(), addOrder(), addOrder({ created_at: '2026-03-09 00:00:00' })];
    expect(await get('?per_page=2abc').ok()).toMatchObject({
      orders: [{ id: ids[1] }, { id: ids[0] }],
      nextCursor: ids[0],
    });
    // The page after ids[0] holds ids[2], a larger id, so before_id marks a place in the time
    // order and is not a plain upper limit on ids.
    const last = await get(`?per_page=1&before_id=${ids[0]}`).ok();
    expect([last.orders.length, last.orders[0].id, last.nextCursor]).toEqual([1, ids[2], undefined]);
    expect(await idsOf('?per_page=-5&before_id=99')).toHaveLength(3);
  });

  it('finds the same orders with and without the search index', async () => {
    addCustomerRow('gabi', 'Gabİ "Öz"', '+49 20-44 123');
    addCustomerRow('room', 'Room 2044');
    const [gabi, room] = [addOrder({ customer_id: 'gabi' }), addOrder({ customer_id: 'room' })];
    const numbered = addOrder({ order_number: 'ORD-20-44' });
    const long = addOrder({ order_number: 'BAR-20260310-0007' });
    addOrder({ order_number: 'TAB-20260310-0007' });
    // Punctuation is ignored in phone numbers but not in order numbers, so 2044 finds the phone
    // with 20-44 and not ORD-20-44. Letters in the text rule out that digit match, hence nothing
    // for a2044, and the quote in m "2 is taken literally.
    const expected = {
      abi: [gabi],
      öz: [gabi],
      GAB: [gabi],
      '20-44': [numbered, gabi],
      '2044': [room, gabi],
      'ord-2': [numbered],
      'bar-20260310-0007': [long],
      'm "2': [],
      a2044: [],
    };
    const check = async () => {
      for (const [text, ids] of Object.entries(expected)) {
        expect(await idsOf(`?search=${encodeURIComponent(text)}`), text).toEqual(ids);
      }
    };
    await check();
    // The same searches must answer alike without this table, so both ways of searching have to be
    // changed together.
    sql('DROP TABLE orders_search_fts').run();
    await check();
  });

  it('finds a name in any script, also in the number of an order that came later', async () => {
    addCustomerRow('anna', 'Анна 王');
    const hers = addOrder({ customer_id: 'anna' });
    const search = (text: string) => idsOf(`?search=${encodeURIComponent(text)}`);
    expect([await search('АННА'), await search('王'), await search('ж')]).toEqual([[hers], [hers], []]);

    const imported = addOrder({ order_number: 'Анна-7' });
    const renumbered = addOrder();
    // The number changes after insertion and by plain SQL, so the search must follow updates as
    // well as new rows.
    sql("UPDATE orders SET order_number = '1Ж2' WHERE id = ?").run(renumbered);
    expect([await search('АННА'), await search('а-7'), await search('ж')]).toEqual([
      [imported, hers],
      [imported],
      [renumbered],
    ]);
  });

  it('shares one budget with the single read, but not with the scheduled queue', async () => {
    await Promise.all(Array.from({ length: 120 }, () => get('')));
    expect([(await get('/1')).status, (await get('/scheduled')).status]).toEqual([429, 200]);
  });
});

describe('one order', () => {
  it('comes with its table, customer, bills, points and receipts', async () => {
    addCustomerRow('ada', 'Ada');
    sql("INSERT INTO tables (id, number) VALUES ('t1', 'Window')").run();
    const vat = (amount: number) => ({ title: 'VAT', rate: 5, amount });
    // Amounts are summed by tax over all the nested lists: VAT gives 1.005 + 2.004 = 3.009,
    // returned as 3.01, and Levy gives 2 - 2 = 0 and drops out.
    const taxes = [
      [vat(1.005), { title: 'Levy', rate: 1, amount: 2 }],
      [vat(2.004)],
      [{ title: 'Levy', rate: 1, amount: -2 }],
    ];
    const id = addOrder({
      table_id: 't1',
      customer_id: 'ada',
      tax_breakdown: JSON.stringify(taxes),
      tax_snapshot: '{',
    });
    const paid = addBill(id, { payment_status: 'paid', customer_id: 'ada', payment_details: '[{"method":"cash"}]' });
    // The unpaid bill becomes `order.bill` although it is the later one; once both are paid, the
    // first bill takes that place.
    const open = addBill(id);
    const refund = {
      bill_id: paid,
      amount_cents: 1250,
      method: 'cash',
      approved_by: shop.owner.id,
      created_by: shop.owner.id,
    };
    insertRow('refunds', { ...refund, created_at: '2026-03-10 12:00:00' });
    // Earned and redeemed points count only the rows tied to the bill, while the balance covers
    // the customer's whole ledger: 4.1 - 1.1 + 10 = 13.
    for (const [type, amount, bill_id] of [
      ['credit', 4.1, paid],
      ['debit', 1.1, paid],
      ['credit', 10, null],
    ]) {
      insertRow('loyalty_ledger', { customer_id: 'ada', type, amount, bill_id });
    }
    const receipt = (status: string) =>
      insertRow('whatsapp_messages', {
        bill_id: paid,
        phone_e164: '+1',
        direction: 'outbound',
        kind: 'bill_receipt',
        body: '',
        status,
      });
    receipt('sent');
    receipt('failed');
    await shop.set({ loyalty_enabled: 'true' });

    const { order } = await get(`/${id}`).ok();
    expect(order).toMatchObject({
      tax_breakdown: [vat(3.01)],
      tax_snapshot: '{',
      table: { name: 'Window' },
      customer: { name: 'Ada' },
      bill: { id: open, refunded_amount: 0, print_count: 0 },
      whatsapp_receipt_status: 'failed',
    });
    expect(order.bill).not.toHaveProperty('points_earned');
    expect(order.bills[0]).toMatchObject({
      payment_details: [{ method: 'cash' }],
      refunded_amount: 12.5,
      points_earned: 4.1,
      points_redeemed: 1.1,
      points_balance: 13,
    });

    receipt('read');
    sql("UPDATE bills SET payment_status = 'paid'").run();
    await shop.set({ loyalty_enabled: 'false' });
    expect((await get(`/${id}`).ok()).order).toMatchObject({
      bill: { id: paid, points_balance: null },
      whatsapp_receipt_status: 'partial',
    });
    expect(await get(`/${id}a`)).toMatchObject({ status: 404, body: { error: 'Order not found' } });
  });

  it('keeps an edited line in the place of the first that it replaced', async () => {
    const orderId = addOrder();
    const [first, second, third] = [
      addLine(orderId, 'cancelled'),
      addLine(orderId, 'voided'),
      addLine(orderId, 'pending'),
    ];
    // The audit entries link each line to its replacement. The third line is traced through both
    // links back to `first` for its display_order, and as the current line it has edit_version 0.
    for (const [orderItemId, new_item_id] of [
      [first, second],
      [second, third],
    ]) {
      const details = { superseded: true, new_item_id };
      recordOrderAudit({ orderId, orderItemId, actorUserId: shop.owner.id, action: 'item_edited', details });
    }
    const { items } = (await get(`/${orderId}`).ok()).order;
    expect(items.map((item: Json) => [item.edit_version, item.superseded, item.display_order])).toEqual([
      [1, true, undefined],
      [2, true, first],
      [0, undefined, first],
    ]);
  });
});

describe('the queues', () => {
  // Fetches one order a page until next_cursor is exactly null. The empty first cursor must mean
  // the start, and the queue must hold at least one order, since the first entry is read.
  async function walk(path: string): Promise<number[]> {
    const ids = [];
    for (let cursor = ''; cursor !== null; ) {
      const page = await get(`${path}?limit=1&cursor=${encodeURIComponent(cursor)}`).ok();
      ids.push(page.orders[0].id);
      cursor = page.next_cursor;
    }
    return ids;
  }

  it('pages the scheduled orders, blocked ones first', async () => {
    const late = addOrder({ release_status: 'scheduled', scheduled_for: '2026-03-12T10:00:00.000Z' });
    const soon = addOrder({ release_status: 'scheduled', scheduled_for: '2026-03-11T10:00:00.000Z' });
    const untimed = addOrder({ release_status: 'scheduled' });
    // Blocked goes first in spite of its latest time, then the order without a time, then the
    // others by time.
    const blocked = addOrder({ release_status: 'blocked', scheduled_for: '2026-03-13T10:00:00.000Z' });
    addOrder({ release_status: 'scheduled', status: 'cancelled' });

    expect(await walk('/scheduled')).toEqual([blocked, untimed, soon, late]);
    expect(await get('/scheduled?limit=1').ok()).toMatchObject({ scheduled_count: 3, blocked_count: 1 });
    expect(await get('/scheduled?cursor=a/b')).toMatchObject({ status: 400, body: { code: 'INVALID_CURSOR' } });
  });

  it('pages and searches the orders to be paid, and finds one by its ticket', async () => {
    const awaiting = { dispatch_policy: 'on_payment', checkout_stage: 'awaiting_payment', total: 9 };
    // The two numbers differ only in _ and -. In SQL LIKE, _ matches any character, so an
    // unescaped search for a_ would find A-42 too.
    const unbilled = addOrder({ ...awaiting, order_number: 'A_42' });
    const split = addOrder({ ...awaiting, order_number: 'A-42' });
    const blocked = addOrder({ ...awaiting, order_number: 'C', checkout_stage: 'paid', release_status: 'blocked' });
    addBill(split, { payment_status: 'paid' });
    const due = addBill(split, { balance: 4 });

    expect(await walk('/awaiting-payment')).toEqual([blocked, unbilled, split]);
    // Without a bill, the order's total of 9 stands as the balance. The counts cover the whole
    // queue, not just the match.
    expect(await get('/awaiting-payment?search=a_').ok()).toMatchObject({
      tickets: [{ id: unbilled, bill_id: null, balance: 9, bill_payment_status: 'unpaid' }],
      has_more: false,
      counts: { awaiting_count: 2, blocked_count: 1, total_count: 3 },
    });
    expect((await get('/awaiting-payment?search=a-').ok()).orders).toMatchObject([{ bill_id: due, balance: 4 }]);
    expect(await idsOf(`/awaiting-payment?cursor=${btoa('[1,2]')}`)).toHaveLength(3);
    expect((await get('/awaiting-payment?cursor=zzz')).status).toBe(400);

    expect(await get(`/by-ticket/harbrin-ticket: ${unbilled}?by=id`).ok()).toMatchObject({ bill: null, bills: [] });
    expect(await get('/by-ticket/A-42?by=id').ok()).toMatchObject({ order: { id: split }, bill: { id: due } });
    // Once its bills are settled, A-42 is no longer found by ticket. C is not found either, though
    // the queue lists it, and a bare prefix is a bad request.
    sql("UPDATE bills SET payment_status = 'paid', balance = 0").run();
    const statuses = await Promise.all(
      ['A-42', 'C', 'HARBRIN-TICKET:'].map(async (t) => (await get(`/by-ticket/${t}`)).status),
    );
    expect(statuses).toEqual([404, 404, 400]);
  });
});
