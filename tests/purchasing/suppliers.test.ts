import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupplier, addSupply } from '../support/stock.ts';

const shop = useShop();
const putFields = (product: Json, fields: object) => shop.owner.put(`/api/purchasing/products/${product.id}`, fields);

it('keeps suppliers, searches them literally and hides the deleted', async () => {
  const found = async (search: string) =>
    (await shop.owner.get(`/api/suppliers?search=${encodeURIComponent(search)}`).ok()).suppliers.map(
      (row: Json) => row.name,
    );
  const { id } = await addSupplier(shop.owner, { name: ' dairy 50%_off ', phone: '555', note: 'Mondays' });
  await addSupplier(shop.owner, { name: 'Zest 500 off' });
  expect([await found(' '), await found('50%_'), await found('555')]).toEqual([
    ['dairy 50%_off', 'Zest 500 off'],
    ['dairy 50%_off'],
    ['dairy 50%_off'],
  ]);

  const put = (body: object) => shop.owner.put(`/api/suppliers/${id}`, body);
  expect((await put({ phone: null, id: 'other' }).ok()).supplier).toMatchObject({ id, phone: null, note: 'Mondays' });
  expect((await put({ name: null })).body).toEqual({ error: 'name is required', code: 'name_required' });
  expect((await put({ note: 42 })).body).toEqual({ error: 'note must be a string', code: 'note_invalid' });
  expect((await put({ phone: '1'.repeat(41) })).body.code).toBe('phone_too_long');
  expect((await shop.owner.get(`/api/suppliers?search=${'%20'.repeat(129)}`)).status).toBe(400);

  await shop.owner.delete(`/api/suppliers/${id}`).ok();
  expect(await put({})).toMatchObject({ status: 404, body: { code: 'supplier_not_found' } });
  expect(await found('')).toEqual(['Zest 500 off']);
});

it('forgets the price of a pack whose size changes, and checks the fields in order', async () => {
  const cola = await addStockedProduct(shop.owner, 'Cola');
  const saved = async (fields: object) => (await putFields(cola, fields).ok()).item;
  expect(await saved({ pack_size: '1.23456789', last_pack_cost_cents: 900, par_level: 0, name: 'x' })).toMatchObject({
    name: 'Cola',
    pack_size: 1.234568,
    par_level: 0,
  });
  expect((await saved({ pack_size: 1.234568 })).last_pack_cost_cents).toBe(900);
  expect((await saved({ pack_size: 6 })).last_pack_cost_cents).toBeNull();

  const cases = [
    [{ supplier_id: 5, pack_label: 5 }, 'supplier_id_invalid'],
    [{ supplier_id: ' ' }, 'supplier_not_found'],
    [{ purchase_category: 'x'.repeat(61), pack_size: 0 }, 'purchase_category_too_long'],
    [{ pack_size: 0.0000004 }, 'pack_size_invalid'],
    [{ par_level: ' ' }, 'par_level_invalid'],
    [{ last_pack_cost_cents: '150' }, 'last_pack_cost_cents_invalid'],
  ] as const;
  for (const [fields, code] of cases) expect((await putFields(cola, fields)).body.code).toBe(code);
  expect(await putFields(await addProduct(shop.owner), {})).toMatchObject({
    status: 409,
    body: { code: 'inventory_not_tracked' },
  });
  expect((await putFields({ id: 'gone' }, {})).body).toEqual({ error: 'Product not found', code: 'product_not_found' });
});

it('lists the pools that sales draw from, and each category once', async () => {
  const own = { name: 'Large', price: 1, track_inventory: true };
  const tea = await addStockedProduct(shop.owner, 'Tea', 0, { variants: [own] });
  const juice = await addStockedProduct(shop.owner, 'juice', 0, { variants: [own, { name: 'Small', price: 1 }] });
  await addProduct(shop.owner, { name: 'Glass of juice', track_inventory: true, inventory_product_id: juice.id });
  const { items } = await shop.owner.get('/api/purchasing/stock-items').ok();
  expect(items.map((item: Json) => item.name)).toEqual(['juice', 'juice (Large)', 'Tea (Large)']);

  await putFields(tea, { purchase_category: 'dairy' }).ok();
  await shop.owner
    .put(`/api/purchasing/products/${tea.id}/variants/${tea.variants[0].id}`, { purchase_category: 'Dairy' })
    .ok();
  await addSupply(shop.owner, { purchase_category: 'bakery' });
  expect(await shop.owner.get('/api/purchasing/categories').ok()).toEqual({ categories: ['bakery', 'Dairy'] });
});
