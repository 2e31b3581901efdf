import { expect, it, vi } from 'vitest';
import { captureOperationFailure } from '../../src/shop/diagnostics/capture.ts';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { rowCounts } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { addSupply, setRecipe } from '../support/stock.ts';

vi.mock('../../src/shop/diagnostics/capture.ts', { spy: true });

const shop = useShop();
const move = (supply: Json, body: object) => shop.owner.post(`/api/supplies/${supply.id}/movements`, body);
const update = async (supply: Json, body: object) =>
  (await shop.owner.put(`/api/supplies/${supply.id}`, body).ok()).supply;
const names = async (query: string) =>
  (await shop.owner.get(`/api/supplies?${query}`).ok()).supplies.map((supply: Json) => supply.name);

it.each([
  [0, null, { quantity: 2, unit: 'kg', unit_cost: 10 }, [2000, 0.01, 20, 0.01]],
  [1000, 0.01, { quantity: '1000', total_cost: 30 }, [2000, 0.03, 30, 0.02]],
  [300, 0.012, { quantity: 700, total_cost: 9.99 }, [1000, 0.0142714286, 9.99, 0.01359]],
  [-200, 0.01, { quantity: 1000, total_cost: 20 }, [800, 0.02, 20, 0.02]],
  [0, null, { quantity: 100, unit_cost: 0.5, total_cost: 7 }, [100, 0.5, 7, 0.5]],
  [100, 0.01, { quantity: 100 }, [200, null, null, 0.01]],
  [100, 0.01, { quantity: 100, unit_cost: '', total_cost: ' ' }, [200, null, null, 0.01]],
])('averages stock %s at %s with the receipt %j', async (stock_quantity, unit_cost, receipt, expected) => {
  const supply = await addSupply(shop.owner, { stock_quantity, unit_cost });
  const { movement } = await move(supply, { movement_type: 'receive', ...receipt }).ok();
  expect([movement.stock_after, movement.unit_cost, movement.total_cost, movement.unit_cost_after]).toEqual(expected);
  expect((await shop.owner.get(`/api/supplies/${supply.id}`).ok()).supply.unit_cost).toBe(expected[3]);
});

it('books opening stock, counts, waste and adjustments in one searchable ledger', async () => {
  const supply = await addSupply(shop.owner, { stock_quantity: 1700, unit_cost: 12, unit_cost_unit: 'kg' });
  await move(supply, { movement_type: 'count', quantity: 1.5, unit: 'kg' }).ok();
  await move(supply, { movement_type: 'count', quantity: 1500 }).ok();
  await move(supply, { movement_type: 'waste', quantity: 1600, reason: '50% mouldy' }).ok();
  await move(supply, { movement_type: 'adjustment', quantity: 40, reason: '50 found' }).ok();
  const list = (query: string) => shop.owner.get(`/api/supplies/movements?${query}`).ok();

  const { movements } = await list(`supply_id=${supply.id}`);
  expect(movements.map((row: Json) => row.quantity_delta)).toEqual([40, -1600, 0, -200, 1700]);
  expect(movements[0].stock_after).toBe(-60);
  expect(movements[4]).toMatchObject({
    reason: 'Opening balance',
    reference_id: supply.id,
    unit_cost: 0.012,
    total_cost: 20.4,
  });
  expect(await list('search=50%25')).toEqual({ movements: [movements[1]] });
  expect(await list('movement_type=count&per_page=1')).toEqual({
    movements: [movements[2]],
    nextCursor: movements[2].id,
  });
});

it('seeds an unknown cost from the pack price, unless told to keep it unknown', async () => {
  const pack = { last_pack_cost_cents: 1250, pack_size: 500 };
  expect((await addSupply(shop.owner, pack)).unit_cost).toBe(0.025);
  const supply = await addSupply(shop.owner, { low_stock_threshold: 5 });
  expect((await update(supply, { ...pack, unit_cost: null })).unit_cost).toBeNull();
  expect(await update(supply, { base_unit: 'l', stock_quantity: 9 })).toMatchObject({
    unit_cost: 0.025,
    base_unit: 'g',
    stock_quantity: 0,
    low_stock_threshold: 5,
  });
});

it('takes a blank cost for none, not for free', async () => {
  expect((await addSupply(shop.owner, { unit_cost: '' })).unit_cost).toBeNull();
  const supply = await addSupply(shop.owner, { unit_cost: ' ', last_pack_cost_cents: 1250, pack_size: 500 });
  expect(supply.unit_cost).toBe(0.025);
  expect((await update(supply, { unit_cost: '0.03' })).unit_cost).toBe(0.03);
  expect((await update(supply, { unit_cost: '' })).unit_cost).toBe(0.03);
  expect((await update(supply, { unit_cost: '0' })).unit_cost).toBe(0);
});

it('lists the active supplies, and the low ones on request', async () => {
  await addSupply(shop.owner, { name: 'milk', stock_quantity: 5, low_stock_threshold: 5 });
  await addSupply(shop.owner, { name: 'Sugar' });
  await update(await addSupply(shop.owner, { name: 'Beans' }), { is_active: 0 });
  await shop.owner.delete(`/api/supplies/${(await addSupply(shop.owner, { name: 'Gone' })).id}`).ok();
  expect(await names('')).toEqual(['milk', 'Sugar']);
  expect(await names('include_inactive=1')).toEqual(['Beans', 'milk', 'Sugar']);
  expect(await names('low_stock=true')).toEqual(['milk']);
  expect(await names('search=UG')).toEqual(['Sugar']);
});

it('refuses bad supplies and movements, and writes nothing', async () => {
  const supply = await addSupply(shop.owner);
  const create = (body: object) => shop.owner.post('/api/supplies', { name: 'Milk', base_unit: 'ml', ...body });
  const receive = (body: object) => move(supply, { movement_type: 'receive', quantity: 1, ...body });
  const cases = [
    [create({ name: ' ' }), 'name is required', 'name_required'],
    [create({ base_unit: 'KG' }), 'base_unit must be one of: each, g, kg, ml, l', 'unit_invalid'],
    [create({ stock_quantity: null }), 'stock_quantity must be a finite number', 'quantity_invalid'],
    [create({ low_stock_threshold: -1 }), 'low_stock_threshold must be non-negative', 'threshold_invalid'],
    [
      create({ unit_cost: 1, unit_cost_unit: 'kg' }),
      'Cannot convert between units of different dimensions (kg → ml)',
      'unit_mismatch',
    ],
    [
      receive({ movement_type: 'recipe_restore' }),
      'movement_type must be one of: receive, count, adjustment, waste',
      'movement_type_invalid',
    ],
    [receive({ quantity: 'lots' }), 'quantity must be a finite number', 'movement_quantity_invalid'],
    [receive({ quantity: '' }), 'receive quantity must be positive', 'movement_zero'],
    [receive({ quantity: 1e-9, total_cost: 1 }), 'quantity_delta is too small to change stock', 'movement_zero'],
    [
      create({ base_unit: 'l', unit_cost: 1e308, unit_cost_unit: 'ml' }),
      'unit_cost must be a non-negative finite number',
      'cost_invalid',
    ],
    [
      receive({ quantity: 0.001, total_cost: 1e308 }),
      'total_cost must be a non-negative finite number',
      'cost_invalid',
    ],
    [receive({ total_cost: -1 }), 'total_cost must be a non-negative finite number', 'cost_invalid'],
    [
      receive({ movement_type: 'waste', reason: ' ' }),
      'reason is required for adjustment and waste movements',
      'movement_reason_required',
    ],
    [
      receive({ movement_type: 'count', unit_cost: 1 }),
      'Purchase cost can only be recorded on receive movements',
      'cost_invalid',
    ],
    [shop.owner.get('/api/supplies/movements?before_id=12a'), 'before_id must be a positive integer', 'query_invalid'],
  ] as const;
  for (const [reply, error, code] of cases) expect(await reply).toMatchObject({ status: 400, body: { error, code } });
  expect(rowCounts('supplies', 'supply_movements')).toEqual([1, 0]);
});

it('records each kind of refusal at its own point', async () => {
  const supply = await addSupply(shop.owner);
  const product = await addProduct(shop.owner);
  await setRecipe(shop.owner, product, [[supply, 1]], { is_active: false });
  vi.mocked(captureOperationFailure).mockClear();

  expect(await shop.owner.delete(`/api/supplies/${supply.id}`)).toMatchObject({
    status: 409,
    body: { code: 'recipe_linked' },
  });
  await move(supply, { movement_type: 'receive', quantity: 1, unit: 'l' });
  await shop.owner.get('/api/supplies/movements?movement_type=sale');
  await shop.owner.put('/api/recipes/product/nothing', {});
  await move(supply, { movement_type: 'receive', quantity: 1, unit_cost: -1 });
  await shop.owner.get('/api/supplies?search=%20');
  await shop.owner.delete('/api/recipes/product/nothing');
  expect(
    vi.mocked(captureOperationFailure).mock.calls.map(([{ capture_point, facts }]) => [capture_point, facts]),
  ).toEqual([
    ['hb.backend.supply.delete.recipe_linked', {}],
    ['hb.backend.supply.validation', { validation_code: 'unit_invalid' }],
    ['hb.backend.supply.movement_query.invalid', {}],
    ['hb.backend.recipe.save.invalid_component', { validation_code: 'product_missing' }],
  ]);
});
