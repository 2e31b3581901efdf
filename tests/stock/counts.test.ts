/*
 * Sends counts of supplies and products through the API in one batch, then checks the stock they
 * leave, the history they write and who may see it. The setup gives Beans 1700 g with a price,
 * Sugar 10 without one, and Cola 12 from a single delivery. The first and last tests share
 * countEverything, which corrects all of these at once. The refusal test compares row totals and
 * stock from before and after, since an error reply alone would not show that nothing was written.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { rowCounts } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupply, denyPermission, stockOf } from '../support/stock.ts';

let beans: Json;
let sugar: Json;
let cola: Json;

/**
 * The tests need these stocks fresh each time: the first one leaves Beans at 1500, while a later
 * one expects 1700 again.
 */
const shop = useShop({
  async prepare({ owner }) {
    beans = await addSupply(owner, { stock_quantity: 1700, unit_cost: 0.012 });
    sugar = await addSupply(owner, { name: 'Sugar', stock_quantity: 10 });
    cola = await addStockedProduct(owner, 'Cola', 0, {
      variants: [{ name: 'Large', price: 3, track_inventory: true }],
    });
    await owner.put(`/api/purchasing/products/${cola.id}`, { pack_size: 12 }).ok();
    // One pack of 12 for 1000 cents makes each Cola worth 83.33 cents, which is the price that the
    // count below must use.
    await owner.post(`/api/purchasing/products/${cola.id}/receive`, { packs: 1, pack_cost_cents: 1000 }).ok();
  },
});

/**
 * The quantities cover several input forms: Sugar as the string '8', and Beans as 1.5 kg, which
 * has to become 1500 in the supply's own unit of grams. The variant and its product are separate
 * pools, so both may stand in one batch.
 */
const countEverything = () =>
  shop.owner
    .post('/api/supplies/counts', {
      reason: 'Month end',
      counts: [
        { supply_id: sugar.id, quantity: '8' },
        { supply_id: beans.id, quantity: 1.5, unit: 'kg' },
      ],
      product_counts: [
        { product_id: cola.id, variant_id: cola.variants[0].id, quantity: 2 },
        { product_id: cola.id, quantity: 14 },
      ],
    })
    .ok();

it('sets both kinds of stock in one batch, and values it at the prices of its day', async () => {
  const { count_id, movements, product_lines } = await countEverything();
  // The supply movements come back in the order sent, Sugar before Beans, whereas the history
  // further down lists Beans first.
  expect([movements.map((row: Json) => row.quantity_delta), product_lines]).toEqual([[-2, -200], 2]);
  expect([stockOf('supplies', beans.id), stockOf('products', cola.id)]).toEqual([1500, 14]);
  clock.advance({ minutes: 1 });
  // This dearer delivery comes a minute after the count and must not revalue it. The surplus of 2
  // stays at 2 × 1000 / 12 = 166.67 cents, shown as 1.67.
  await shop.owner.post(`/api/purchasing/products/${cola.id}/receive`, { packs: 1, pack_cost_cents: 9999 }).ok();

  const { counts } = await shop.owner.get('/api/supplies/counts').ok();
  // Beans lose 200 g at 0.012, which is -2.4, so the net is -2.4 + 1.67 = -0.73. Sugar and the
  // variant have no price: their value is null rather than 0, and they are reported as the two
  // unpriced lines.
  expect(counts).toMatchObject([
    {
      count_id,
      reason: 'Month end',
      actor_name: 'Olive Owner',
      lines: [
        { kind: 'supply', name: 'Beans', unit: 'g', before: 1700, counted: 1500, delta: -200, value: -2.4 },
        { kind: 'supply', name: 'Sugar', delta: -2, unit_cost: null, value: null },
        { kind: 'product', name: 'Cola', before: 12, counted: 14, value: 1.67 },
        { kind: 'variant', name: 'Cola (Large)', item_id: cola.variants[0].id, value: null },
      ],
      shortage_value: -2.4,
      surplus_value: 1.67,
      net_value: -0.73,
      unpriced_lines: 2,
    },
  ]);
});

it('writes a row for a supply that matches the books, but none for a product', async () => {
  const body = {
    counts: [{ supply_id: sugar.id, quantity: 10 }],
    product_counts: [{ product_id: cola.id, quantity: 12 }],
  };
  expect(await shop.owner.post('/api/supplies/counts', body).ok()).toMatchObject({
    movements: [{ quantity_delta: 0 }],
    product_lines: 0,
  });
});

it('writes nothing of a batch with one bad entry', async () => {
  const untracked = await addProduct(shop.owner);
  const supply = { supply_id: beans.id, quantity: 1 };
  const pool = { product_id: cola.id, quantity: 1 };
  const before = rowCounts('supply_movements', 'inventory_movements');
  // Each body is laid over a valid batch, so only the keys it names can cause the refusal. The 500
  // products exceed the limit because the one valid supply is still there, making 501 entries. The
  // padded supply id shows that ids are trimmed before duplicates are sought.
  const cases = [
    [{ counts: {} }, 'counts must be an array'],
    [{ counts: [], product_counts: null }, 'counts must be a non-empty array'],
    [{ product_counts: Array(500).fill(pool) }, 'counts may include at most 500 supplies'],
    [{ counts: [supply, { supply_id: ` ${beans.id} ` }] }, 'counts[1].supply_id appears more than once'],
    [{ counts: [supply, { supply_id: sugar.id, quantity: -1 }] }, 'count quantity must be non-negative'],
    [{ product_counts: [{ ...pool, quantity: '5' }] }, 'product_counts[0].quantity must be a non-negative number'],
    [{ product_counts: [pool, { ...pool, variant_id: ' ' }] }, 'product_counts[1] appears more than once'],
    [
      { product_counts: [{ ...pool, product_id: untracked.id }] },
      'product_counts[0] is not a product that tracks its own stock',
    ],
    [{ reason: 5 }, 'reason must be a string'],
  ] as const;
  for (const [body, error] of cases) {
    const reply = await shop.owner.post('/api/supplies/counts', { counts: [supply], product_counts: [pool], ...body });
    expect(reply).toMatchObject({ status: 400, body: { error } });
  }
  expect(rowCounts('supply_movements', 'inventory_movements')).toEqual(before);
  expect(stockOf('supplies', beans.id)).toBe(1700);
});

it('guards product stock and purchase prices with their own permissions', async () => {
  const manager = await shop.as('manager');
  const productsOnly = { product_counts: [{ product_id: cola.id, quantity: 1 }] };
  await denyPermission(shop.owner, manager.id, 'inventory.manage');
  expect(await manager.post('/api/supplies/counts', productsOnly)).toMatchObject({
    status: 403,
    body: { permission: 'inventory.manage' },
  });

  // The second batch holds products only. For the manager it must vanish from the list altogether,
  // and the first must shrink to its supply lines, with the net recalculated from -0.73 to -2.4.
  await countEverything();
  await shop.owner.post('/api/supplies/counts', productsOnly).ok();
  await denyPermission(shop.owner, manager.id, 'purchasing.view');
  const { counts } = await manager.get('/api/supplies/counts').ok();
  expect(counts).toMatchObject([{ lines: [{ kind: 'supply' }, { kind: 'supply' }], net_value: -2.4 }]);
});
