import { describe, expect, it } from 'vitest';
import type { CustomerRow } from '../../src/db/rows/customers.ts';
import { insertRow } from '../../src/db/sql.ts';
import { clock } from '../support/clock.ts';
import { addTable, holdCart, seatOrder, statusOf } from '../support/floor.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();
const table = (number: string, changes?: object) => addTable(shop.owner, number, changes);
const read = async (id: string) => (await shop.owner.get(`/api/tables/${id}`).ok()).table;
const setStatus = (id: string, status: string, reservation_customer_id?: unknown) =>
  shop.owner.patch(`/api/tables/${id}/status`, { status, reservation_customer_id });
const numbers = async (query = '') =>
  (await shop.owner.get(`/api/tables${query}`).ok()).tables.map(({ name }: { name: string }) => name);

describe('table records', () => {
  it('are created, changed in part and listed by number', async () => {
    const id = await table(' T2 ', { capacity: '6', floor: ' Garden ', section: 'A', position_x: '37.5' });
    const retired = await table('T10');
    await shop.owner.post(`/api/tables/${retired}/deactivate`).ok();
    const changed = await shop.owner.put(`/api/tables/${id}`, { section: '', position_y: 100 }).ok();
    expect(changed.table).toMatchObject({
      name: 'T2',
      capacity: 6,
      floor: 'Garden',
      section: null,
      position_x: 37.5,
      position_y: 100,
    });

    expect(await numbers()).toEqual(['T10', 'T2']);
    expect(await numbers('?active=1')).toEqual(['T2']);
    expect(await numbers('?floor=Garden&status=')).toEqual(['T2']);

    expect((await shop.owner.post('/api/tables', { name: 'T10' })).body.code).toBe('TABLE_INACTIVE_DUPLICATE');
    expect((await shop.owner.put(`/api/tables/${id}`, { name: 'T10' })).body.code).toBe('TABLE_NAME_DUPLICATE');
    await shop.owner.post(`/api/tables/${retired}/reactivate`).ok();
    expect((await shop.owner.post(`/api/tables/${retired}/reactivate`)).body.error).toBe('Already active');
  });

  it.each([
    [{ number: ' ', name: 'T1' }, 'Table number is required'],
    [{ capacity: null }, 'Capacity must be a positive whole number'],
    [{ capacity: 2.5 }, 'Capacity must be a positive whole number'],
    [{ floor: 1 }, 'Floor and section must be text values'],
    [{ position_y: 100.5 }, 'Coordinates must be numbers between 0 and 100, or null'],
  ])('refuse %j', async (changes, error) => {
    const id = await table('T9');
    expect(await shop.owner.post('/api/tables', { number: 'T1', ...changes })).toMatchObject({
      status: 400,
      body: { error },
    });
    expect(await shop.owner.put(`/api/tables/${id}`, changes)).toMatchObject({ status: 400, body: { error } });
  });

  it('show the newest active order, and customers only to those who may see them', async () => {
    insertRow<CustomerRow>('customers', { id: 'ada', name: 'Ada', phone: '+12025550100' });
    const [reserved, busy] = [await table('T1'), await table('T2')];
    await setStatus(reserved, 'reserved', ' ada ').ok();
    seatOrder(busy);
    clock.advance({ minutes: 1 });
    const id = seatOrder(busy, { customer_id: 'ada' });
    seatOrder(busy, { status: 'completed' });

    expect((await shop.owner.get('/api/tables').ok()).tables).toMatchObject([
      { reservation_customer_id: 'ada', reservation_customer_name: 'Ada', activeOrder: null },
      { activeOrder: { id, customer: { name: 'Ada' } }, current_order: { id }, seated_at: '2026-03-10 12:01:00' },
    ]);
    expect((await (await shop.as('chef')).get('/api/tables').ok()).tables).toMatchObject([
      { reservation_customer_id: null, reservation_customer_name: null, reservation_customer_phone: null },
      { activeOrder: { id, customer_id: null, customer: null } },
    ]);
    expect((await setStatus(reserved, 'reserved').ok()).table.reservation_customer_id).toBeNull();
  });

  it('stay occupied and active while an order runs', async () => {
    const id = await table('T1');
    expect((await setStatus(id, 'cleaning', 'ada')).status).toBe(400);
    expect((await setStatus(id, 'reserved', 'ada')).body.error).toBe(
      'Reservation customer was not found or is inactive',
    );
    seatOrder(id, { status: 'served' });
    expect(await setStatus(id, 'cleaning')).toMatchObject({ status: 409, body: { code: 'table_has_active_order' } });
    await setStatus(id, 'occupied').ok();
    expect((await shop.owner.post(`/api/tables/${id}/deactivate`)).body.error).toBe(
      'Cannot deactivate table with active orders',
    );
  });
});

describe('the floor plan', () => {
  it('places all the tables of a batch or none', async () => {
    const id = await table('T1', { position_x: 1, position_y: 2 });
    const place = (...positions: object[]) => shop.owner.patch('/api/tables/positions', { positions });
    expect(await place({ id, position_x: 9 }, { id: 'gone' })).toMatchObject({
      status: 404,
      body: { error: 'Table not found: gone' },
    });
    expect(await read(id)).toMatchObject({ position_x: 1, position_y: 2 });
    expect(await place({ id, position_x: 9 }).ok()).toEqual({ success: true, count: 1 });
    expect(await read(id)).toMatchObject({ position_x: 9, position_y: null });
  });

  it('merges floors by renaming, also one named "status", and clears one with its positions', async () => {
    const id = await table('T1', { floor: 'status', position_x: 5 });
    await table('T2', { floor: 'Garden' });
    const renamed = await shop.owner.patch('/api/tables/floors/status', { newName: ' Garden ' }).ok();
    expect(renamed).toEqual({ floor: 'Garden', previousFloor: 'status', affected: 1 });
    expect(await shop.owner.delete('/api/tables/floors/Garden').ok()).toEqual({
      floor: null,
      removedFloor: 'Garden',
      affected: 2,
    });
    expect(await read(id)).toMatchObject({ floor: null, position_x: null });
  });
});

describe('moving an order', () => {
  const move = (source: string, target_table_id: string, order_id?: number) =>
    shop.owner.post(`/api/tables/${source}/move-order`, { target_table_id, order_id });

  it('frees the source only with its last order', async () => {
    const [source, second, third] = [await table('T1'), await table('T2'), await table('T3')];
    const [older, newer] = [seatOrder(source), seatOrder(source)];
    expect(await move(source, second, older).ok()).toMatchObject({
      order: { id: older, table_id: second, items: [], table: { name: 'T2' } },
      sourceTable: { status: 'occupied', activeOrder: { id: newer } },
      targetTable: { status: 'occupied', activeOrder: { id: older } },
    });
    await move(source, third).ok();
    expect(statusOf(source)).toBe('available');
    expect((await move(source, third)).body.error).toBe('Source table has no active order');
    expect((await move(second, source, newer)).body.error).toBe('Active order not found on source table');
  });

  it.each([
    ['Target table is not active', 400, (id: string) => shop.owner.post(`/api/tables/${id}/deactivate`)],
    ['Target table already has an active order', 409, (id: string) => seatOrder(id)],
    ['Target table has a held order', 409, (id: string) => setStatus(id, 'held')],
    [
      'Target table has a held order',
      409,
      (id: string) => holdCart(shop.owner, id).then(() => setStatus(id, 'available')),
    ],
    ['Target table is reserved', 409, (id: string) => setStatus(id, 'reserved')],
  ])('is refused: %s', async (error, status, prepare) => {
    const [source, target] = [await table('T1'), await table('T2')];
    const id = seatOrder(source);
    await prepare(target);
    expect(await move(source, target)).toMatchObject({ status, body: { error } });
    expect(await read(source)).toMatchObject({ status: 'occupied', activeOrder: { id } });
  });
});
