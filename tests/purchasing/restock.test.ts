import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupplier, addSupply, movePool, setRecipe } from '../support/stock.ts';

const shop = useShop();
const restock = () => shop.owner.get('/api/purchasing/restock').ok();
// Runtimes differ in the space that they put before "AM".
const linesOf = (text: string) => text.replace(/\u202f/g, ' ').split('\n');
const HEAD = ['RESTOCK LIST', 'Generated: 3/10/26, 8:00 AM', ''];

it('lists an empty supply without a threshold only while a recipe needs it', async () => {
  const salt = await addSupply(shop.owner, { name: 'Salt' });
  await addSupply(shop.owner, { name: 'Plenty', stock_quantity: 6, low_stock_threshold: 5 });
  const empty = await restock();
  expect(empty).toMatchObject({ language: 'en', report: { groups: [], item_count: 0, has_unpriced: false } });
  expect(linesOf(empty.text)).toEqual([...HEAD, 'Nothing to restock']);

  await setRecipe(shop.owner, await addProduct(shop.owner), [[salt, 1]]);
  expect((await restock()).report.groups).toMatchObject([
    { supplier: null, items: [{ name: 'Salt', packs_to_buy: 1 }] },
  ]);
});

it('writes the shopping list by supplier, section and urgency', async () => {
  const { owner } = shop;
  const ten = await addSupplier(owner, { name: 'Depot 10' });
  const two = await addSupplier(owner, { name: 'depot 2', phone: '555' });
  const gone = await addSupplier(owner, { name: 'Gone' });
  const supply = (name: string, base_unit: string, stock_quantity: number, fields: object) =>
    addSupply(owner, { name, base_unit, stock_quantity, low_stock_threshold: 10, supplier_id: two.id, ...fields });
  await supply('Milk', 'l', 4, {
    par_level: 24,
    pack_size: 12,
    pack_label: 'crate',
    last_pack_cost_cents: 1500,
    purchase_category: 'dairy',
  });
  await supply('Cream', 'l', 1, { pack_size: 1, purchase_category: 'Dairy' });
  await supply('Flour', 'kg', 2, {
    pack_size: 5,
    pack_label: '5 kg sack',
    last_pack_cost_cents: 450,
    purchase_category: 'Baking',
  });
  await supply('Cups', 'each', 0, { pack_size: 50 });
  await supply('Sugar', 'kg', 7, { supplier_id: ten.id, last_pack_cost_cents: 120 });
  await supply('Lids', 'each', 0, { supplier_id: gone.id });
  await owner.delete(`/api/suppliers/${gone.id}`).ok();
  const ham = await addStockedProduct(owner, 'Ham', 0, { sale_unit: 'lb', low_stock_threshold: 2 });
  movePool(owner, ham.id, -1);

  const { report, text } = await restock();
  expect(report).toMatchObject({
    item_count: 7,
    grand_total_cents: 4260,
    currency: 'USD',
    currency_minor_unit_factor: 100,
  });
  expect(linesOf(text)).toEqual([
    ...HEAD,
    '=== depot 2 · 555 ===',
    '',
    '[Baking]',
    '☐ Flour — 2 × 5 kg sack — $9.00 · left 2 kg',
    'Section total: $9.00',
    '',
    '[Dairy]',
    '☐ Cream — 9 l — no price · left 1 l',
    '☐ Milk — 2 × crate (12 l) — $30.00 · left 4 l',
    'Section total: $30.00 *',
    '',
    '[Other]',
    '☐ Cups — 1 × pack (50 pcs) — no price · out of stock',
    'Section total: no price',
    '',
    'Supplier total: $39.00 *',
    '',
    '=== Depot 10 ===',
    '☐ Sugar — 3 kg — $3.60 · left 7 kg',
    '',
    'Supplier total: $3.60',
    '',
    '=== No supplier ===',
    '☐ Ham — 3 lb — no price · out of stock ⚠ sold beyond stock: enter the receipt',
    '☐ Lids — 10 pcs — no price · out of stock',
    '',
    'Supplier total: $0.00 *',
    '',
    'TOTAL: $42.60 *',
    '* Totals exclude items without a price',
  ]);
});
