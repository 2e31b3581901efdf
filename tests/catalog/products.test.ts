import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase, withTxn } from '../../src/db/connection.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { listProducts } from '../../src/shop/catalog/products/reads.ts';
import { resolveOrderItemVariant, variantUnitPrice } from '../../src/shop/catalog/variant-resolution.ts';
import type { Json } from '../support/client.ts';
import { addAddonGroup, addCategory, addProduct, createMenu, type Menu } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { movePool } from '../support/stock.ts';
import { expectRefused, movements, watchCaptures } from './stored.ts';

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
  },
});

const post = (body: object) => shop.owner.post('/api/products', { name: 'New', price: 1, ...body });
const put = (product: Json, body: object) => shop.owner.put(`/api/products/${product.id}`, body);
const change = async (product: Json, body: object) => (await put(product, body).ok()).product;
const read = async (product: Json, query = '') =>
  (await shop.owner.get(`/api/products/${product.id}${query}`).ok()).product;
const names = (records: Json[]) => records.map(({ name }) => name);
const variant = (changes: object = {}) => ({ name: 'V', price: 1, ...changes });
const ownMovements = () => movements().slice(2);

describe('creating and changing', () => {
  it('stores its own defaults, and answers without the relations', async () => {
    const { status, body } = await post({
      name: ' Soup ',
      sku: 7,
      barcode: 123,
      is_active: 0,
      dietary_tags: [' v', 'v'],
      inventory_deduction_quantity: 3,
    });
    expect(status).toBe(201);
    expect(body.product).toMatchObject({
      id: expect.stringMatching(/^[a-z0-9]{6}$/),
      name: 'Soup',
      sku: '7',
      barcode: null,
      cost: null,
      cb_percent: null,
      low_stock_threshold: 0,
      inventory_deduction_quantity: null,
      sale_unit: 'each',
      weight_precision: 3,
      sort_order: 0,
      tax_behavior: 'country_default',
      is_active: true,
      has_image: false,
      tags: [],
      dietary_tags: ['v'],
      variants: [],
    });
    expect(body.product).not.toHaveProperty('category');
  });

  it('keeps what an update leaves out, and lets null clear only what may be empty', async () => {
    await change(menu.cake, { tags: ['sweet'], cb_percent: 5, tax_behavior: 'exempt', sort_order: '4', sku: 'C' });
    const nulls = [
      'price',
      'cost_price',
      'cb_percent',
      'tags',
      'tax_behavior',
      'sort_order',
      'track_inventory',
      'stock_quantity',
      'low_stock_threshold',
      'is_active',
      'category_id',
    ];
    expect(await change(menu.cake, Object.fromEntries(nulls.map((field) => [field, null])))).toMatchObject({
      name: 'Cake',
      sku: 'C',
      price: 5,
      tax_behavior: 'exempt',
      sort_order: 4,
      track_inventory: true,
      stock_quantity: 20,
      low_stock_threshold: 3,
      cost: null,
      cb_percent: null,
      tags: [],
      is_active: false,
      category_id: null,
    });
  });

  it.each([
    [{ name: ' ' }, 'required_fields', 'Name and price are required'],
    [{ price: '1' }, 'numeric_fields', 'price must be a finite non-negative number'],
    [{ price: -1 }, 'numeric_fields', 'price must be a finite number between 0 and the maximum supported value'],
    [{ cb_percent: 101 }, 'numeric_fields', 'cb_percent must be a finite number between 0 and 100'],
    [{ sort_order: {} }, 'numeric_fields', 'sort_order must be a number'],
    [{ sale_unit: null }, 'weighted_fields', 'sale_unit must be one of: each, kg, g, lb, ml, cl, l, fl oz, oz'],
    [{ weight_precision: 2.5 }, 'weighted_fields', 'weight_precision must be an integer between 0 and 4'],
    [{ allow_fractional_quantity: true }, 'weighted_fields', 'allow_fractional_quantity requires a weighted sale_unit'],
    [
      { tax_behavior: '' },
      'tax_behavior_invalid',
      'tax_behavior must be one of: country_default, inclusive, exclusive, exempt',
    ],
    [
      { tax_category_id: 'x' },
      'tax_category_invalid',
      'No configured tax categories are available for country US and business type restaurant',
    ],
    [{ image_url: '', category_id: 'x' }, 'image_url_invalid', 'image_url must be a Base64 data URI'],
    [
      { image_url: 'data:image/gif;base64,AA' },
      'image_url_invalid',
      'Invalid image format. Supported: webp, png, jpeg',
    ],
    [
      { image_url: 'data:image/png;base64,'.padEnd(50_001, 'A') },
      'image_url_invalid',
      'Image too large (max 50,000 characters)',
    ],
    [
      { inventory_product_id: 'x' },
      'inventory_link_invalid',
      'inventory_product_id must reference an existing product',
    ],
    [{ category_id: 'x' }, 'category_invalid', 'Category not found or inactive'],
    [
      { dietary_tags: Array(33).fill('a') },
      'dietary_tags_invalid',
      'dietary_tags must be an array of at most 32 strings or null',
    ],
    [
      { dietary_tags: ['x'.repeat(33)] },
      'dietary_tags_invalid',
      'dietary_tags entries must be non-empty strings of at most 32 characters',
    ],
    [{ variants: null }, 'variants_invalid', 'variants must be an array'],
    [{ variants: Array(65).fill(variant()) }, 'variants_invalid', 'variants must contain at most 64 entries'],
    [
      { variants: [variant(), variant({ online_price: -1 })] },
      'variants_invalid',
      'variants[1].online_price must be a non-negative finite number or null',
    ],
    [
      { variants: [variant({ recipe_multiplier: null })] },
      'variants_invalid',
      'variants[0].recipe_multiplier must be a positive finite number',
    ],
    [
      { barcode: '1', variants: [variant({ barcode: '1 ' })] },
      'barcode_conflict',
      'A barcode may be used only once across a product and its variants',
    ],
    [{ addon_group_ids: ['b', 'a'] }, 'addon_groups_invalid', 'Unknown or inactive addon_group_ids: b, a'],
  ])('refuses and records bad input %#', async (body, code, message) => {
    const captured = watchCaptures();
    await expectRefused(() => post(body), message);
    expect(captured()).toEqual([`hb.backend.product.create.validation not_applied ${code}`]);
  });

  it('judges an update together with the stored row', async () => {
    await expectRefused(
      () => put(menu.beans, { sale_unit: 'each' }),
      'allow_fractional_quantity requires a weighted sale_unit',
    );
    await expectRefused(
      () => put(menu.tea, { variants: [menu.small] }),
      'variants[0].id does not belong to this product',
    );
    await expectRefused(
      () => put(menu.latte, { variants: [menu.small, menu.small] }),
      'variants[1].id is duplicated in the request',
    );
    await expectRefused(() => put({ id: 'none' }, { name: '' }), 'Product not found', 404);
  });

  it('moves the products at zero cashback, and only those, to the store-wide rate', async () => {
    await change(menu.tea, { cb_percent: 0 });
    await change(menu.cake, { cb_percent: 2 });
    expect(await shop.owner.get('/api/products/loyalty/global-rate-candidates').ok()).toEqual({ count: 1 });
    expect(await shop.owner.post('/api/products/loyalty/apply-global-rate').ok()).toEqual({ updated: 1 });
    expect([(await read(menu.tea)).cb_percent, (await read(menu.cake)).cb_percent]).toEqual([null, 2]);
  });
});

describe('variants', () => {
  it('rewrites entries as whole rows, and keeps the ones left out for those who manage the menu', async () => {
    await change(menu.latte, {
      variants: [{ ...menu.large, recipe_multiplier: 2, track_inventory: true, stock_quantity: 5 }],
    });
    const { variants } = await change(menu.latte, { variants: [{ id: menu.large.id, name: 'Big', price: 8 }] });
    expect(variants).toMatchObject([
      { id: menu.large.id, online_price: null, track_inventory: false, recipe_multiplier: 2, stock_quantity: 5 },
    ]);

    const all = '?include_inactive_variants=true';
    expect(names((await read(menu.latte, all)).variants)).toEqual(['Big', 'Small']);
    const cashier = await shop.as('cashier');
    expect(names((await cashier.get(`/api/products/${menu.latte.id}${all}`).ok()).product.variants)).toEqual(['Big']);
    expect((await cashier.put(`/api/products/${menu.latte.id}`, {})).status).toBe(403);
  });

  it('resolves and prices the choice of an order line', async () => {
    const choose = (product: Json, variant_id?: unknown, options = {}) =>
      resolveOrderItemVariant(product, { variant_id }, options);
    await change(menu.latte, { variants: [{ ...menu.large, online_price: 0 }] });
    const large = choose(menu.latte, ` ${menu.large.id} `);
    expect(large && [variantUnitPrice(large, false), variantUnitPrice(large, true)]).toEqual([6, 0]);
    expect(variantUnitPrice(menu.small, true)).toBe(4);

    expect(() => choose(menu.latte, ' ')).toThrow('A variant must be selected for Latte');
    expect(() => choose(menu.latte, 7)).toThrow('variant_id must be a string');
    expect(() => choose(menu.latte, 'x')).toThrow('Variant x was not found');
    expect(() => choose(menu.tea, menu.large.id)).toThrow('Variant "Large" is not an option for Tea');
    expect(() => choose(menu.latte, menu.small.id)).toThrow('Variant "Small" is not available');
    expect(choose(menu.latte, menu.small.id, { allowInactive: true })?.name).toBe('Small');
    expect([choose(menu.latte, null, { allowUnselected: true }), choose(menu.tea)]).toEqual([null, null]);
  });
});

it('lets one scan code name one thing', async () => {
  const byVariant = 'A product variant already uses this barcode';
  insertRow('customers', { id: 'c', name: 'Card holder', loyalty_code: '900' });
  await change(menu.tea, { barcode: '1', is_active: false });
  await change(menu.latte, {
    variants: [
      { ...menu.small, barcode: '2' },
      { ...menu.large, barcode: '3' },
    ],
  });

  await expectRefused(() => post({ barcode: '900' }), 'A customer card already uses this number');
  await expectRefused(
    () => post({ variants: [variant({ barcode: '1' })] }),
    'Another product already uses this barcode',
  );
  await expectRefused(() => post({ barcode: '2' }), byVariant);
  await expectRefused(() => put(menu.coffee, { variants: [variant({ barcode: '2' })] }), byVariant);
  await expectRefused(() => put(menu.latte, { barcode: '2' }), byVariant);

  await change(menu.latte, {
    variants: [
      { ...menu.small, barcode: '3' },
      { ...menu.large, barcode: '2' },
    ],
  });
  await change(menu.latte, { barcode: '2', variants: [{ ...menu.small, barcode: '3', is_active: false }] });
  await shop.owner.delete(`/api/products/${menu.tea.id}`).ok();
  await post({ barcode: '3', variants: [variant({ barcode: '1' })] }).ok();
});

it('keeps stock links one level deep and their targets alive', async () => {
  const linkTo = (target: Json) => ({ inventory_product_id: target.id });
  const remove = (product: Json) => shop.owner.delete(`/api/products/${product.id}`);
  const chained = 'inventory_product_id target cannot itself be linked to another product';
  const blocked =
    'Cannot delete a product that is the inventory target for another product or product variant. Remove the inventory link first.';
  const slice = await addProduct(shop.owner, linkTo(menu.cake));
  const { variants } = await change(menu.latte, { variants: [variant(linkTo(menu.beans))] });
  expect([slice.inventory_deduction_quantity, variants[0].inventory_deduction_quantity]).toEqual([1, 1]);

  await expectRefused(
    () => put(menu.tea, linkTo(menu.tea)),
    'inventory_product_id cannot reference the product itself',
  );
  await expectRefused(
    () => put(menu.tea, { variants: [variant(linkTo(menu.tea))] }),
    'variants[0].inventory_product_id cannot reference the product itself',
  );
  await expectRefused(() => post(linkTo(slice)), chained);
  await expectRefused(() => post({ variants: [variant(linkTo(slice))] }), `variants[0].${chained}`);
  await expectRefused(
    () => post(linkTo(menu.cake)),
    'inventory_product_id target is already linked by another product',
  );
  await expectRefused(
    () => put(slice, { inventory_deduction_quantity: null }),
    'inventory_deduction_quantity must be a positive finite number',
  );
  for (const target of [menu.cake, menu.beans]) {
    await expectRefused(
      () => put(target, linkTo(menu.tea)),
      'A product that is already an inventory target cannot be linked to another product',
    );
    await expectRefused(() => remove(target), blocked, 409);
  }

  await change(slice, { inventory_deduction_quantity: 0.125 });
  await change(menu.latte, { variants: [] });
  for (const product of [slice, menu.cake, menu.beans])
    expect(await remove(product).ok()).toEqual({ message: 'Product deleted' });
  await expectRefused(() => remove(slice), 'Product not found', 404);
});

it('reaches every stock level through the ledger, and undoes a write whose movement is refused', async () => {
  const product = await addProduct(shop.owner, { stock_quantity: 5, variants: [variant({ stock_quantity: 2 })] });
  const move = (action: unknown, quantity: unknown, reason?: string) =>
    shop.owner.post(`/api/products/${product.id}/stock`, { action, quantity, reason });
  await change(product, { stock_quantity: 5, variants: product.variants });
  await change(product, { stock_quantity: 4, variants: [{ ...product.variants[0], stock_quantity: 3 }] });
  await move('increase', 1.5, ' Found ').ok();
  await move('decrease', 0.5, 'x'.repeat(501)).ok();
  expect((await move('set', 5).ok()).product).toMatchObject({ stock_quantity: 5, variants: null });
  expect(ownMovements()).toEqual([
    [5, 5, 'opening_balance', 'opening'],
    [2, 2, 'manual_adjustment', 'Variant opening balance'],
    [-1, 4, 'manual_adjustment', 'Manual product stock update'],
    [1, 3, 'manual_adjustment', 'Manual product stock update'],
    [1.5, 5.5, 'manual_adjustment', 'Found'],
    [-0.5, 5, 'manual_adjustment', 'Manual stock adjustment'],
  ]);

  await expectRefused(() => move('', 1), 'Action and quantity are required');
  await expectRefused(() => move('add', 1), 'Invalid action. Use: set, increase, decrease');
  await expectRefused(() => move('set', '1'), 'quantity must be a non-negative number');
  await expectRefused(() => move('decrease', 6), { error: expect.any(String) });
  await expectRefused(
    () => put(product, { name: 'Lost', stock_quantity: 9, variants: [variant({ stock_quantity: 1e-12 })] }),
    { error: expect.any(String) },
  );
});

it('takes back a record whose stock was sold below zero, also when more was sold since it was read', async () => {
  const created = await addProduct(shop.owner, { variants: [variant()] });
  movePool(shop.owner, created.id, -2);
  movePool(shop.owner, created.id, -1.5, { variantId: created.variants[0].id });
  const product = await read(created);
  movePool(shop.owner, product.id, -1);
  expect(await change(product, { ...product, name: 'Renamed' })).toMatchObject({
    name: 'Renamed',
    stock_quantity: -3,
    variants: [{ stock_quantity: -1.5 }],
  });
  const refusal = 'stock_quantity must be a finite number between 0 and the maximum supported value';
  await expectRefused(() => put(product, { stock_quantity: -4 }), refusal);
  await expectRefused(() => post({ stock_quantity: -2 }), refusal);
});

describe('reading', () => {
  const list = async (query: string) => names((await shop.owner.get(`/api/products?${query}`).ok()).products);

  it('filters the list', async () => {
    await change(menu.tea, { sku: 'LEAF', barcode: '42', sort_order: -1 });
    await change(menu.cake, { stock_quantity: 3 });
    await change(menu.coffee, { is_active: false });
    await shop.owner.put(`/api/categories/${menu.food.id}`, { is_active: false }).ok();
    await addProduct(shop.owner, { name: 'Loose' });

    expect(await list('active=1')).toEqual(['Tea', 'Latte', 'Loose']);
    expect(await list(`category_id=${menu.food.id}`)).toEqual(['Beans', 'Cake', 'Sandwich']);
    expect(await list('search=ea')).toEqual(['Tea', 'Beans']);
    expect(await list('search=leaf&barcode=+42+')).toEqual(['Tea']);
    expect(await list('low_stock=true')).toEqual(['Cake']);
    expect(await list('barcode=+')).toEqual([]);
    expect(await list('barcode=&search=a&search=b')).toHaveLength(7);
  });

  it('offers the active groups of the product and of its own category, once each and in menu order', async () => {
    const cups = await addAddonGroup(shop.owner, { name: 'Cups' });
    const gone = await addAddonGroup(shop.owner, { name: 'Gone' });
    await shop.owner.put(`/api/categories/${menu.drinks.id}`, { addon_group_ids: [menu.extras.id, cups.id] }).ok();
    const addon_group_ids = [gone.id, menu.extras.id];
    await change(menu.coffee, { addon_group_ids });
    await shop.owner.delete(`/api/addon-groups/${gone.id}`).ok();
    await change(menu.coffee, { addon_group_ids });
    await expectRefused(() => put(menu.tea, { addon_group_ids }), `Unknown or inactive addon_group_ids: ${gone.id}`);

    const coffee = await read(menu.coffee);
    expect(coffee.category).toMatchObject({ name: 'Drinks', is_active: true });
    expect(coffee.addon_groups).toMatchObject([
      { name: 'Cups', addons: [] },
      { name: 'Extras', addons: [menu.shot, menu.oatMilk] },
    ]);
    expect(coffee.addon_group_ids.toSorted()).toEqual(addon_group_ids.toSorted());
    const child = await addCategory(shop.owner, { parent_id: menu.drinks.id });
    expect((await read(await addProduct(shop.owner, { category_id: child.id }))).addon_groups).toEqual([]);
  });

  it('lists 2,000 products in as many statements as six, and without their images', async () => {
    const statements = vi.spyOn(Object.getPrototypeOf(getDatabase().prepare('SELECT 1')), 'all');
    const singles = vi.spyOn(Object.getPrototypeOf(getDatabase().prepare('SELECT 1')), 'get');
    onTestFinished(() => void vi.restoreAllMocks());
    // Counted without waiting, so that no background timer can add a statement of its own.
    const countStatements = () => {
      vi.clearAllMocks();
      listProducts({}, true);
      return statements.mock.calls.length + singles.mock.calls.length;
    };
    const forSix = countStatements();
    withTxn(() => {
      for (let n = 0; n < 1994; n++) {
        insertRow('products', { id: `p${n}`, name: 'Z', image_url: 'data:image/png;base64,AAAA' });
        insertRow('product_variants', { id: `v${n}`, product_id: `p${n}`, name: 'V', price: 1 });
        insertRow('addon_group_product', { product_id: `p${n}`, addon_group_id: menu.extras.id });
      }
    });
    const many = await shop.owner.get('/api/products');
    expect(many.body.products[1999]).toMatchObject({
      has_image: true,
      variants: [{ name: 'V' }],
      addon_groups: [{ name: 'Extras' }],
    });
    expect(countStatements()).toBe(forSix);
    expect(many.bytes.includes('base64')).toBe(false);
  });

  it('counts what was really sold in the last 30 days', async () => {
    const sell = (product: Json, quantity: number, order: object = {}, line: object = {}) => {
      const order_number = String(sql('SELECT 1 FROM orders').all().length);
      const order_id = insertRow('orders', { order_number, ...order });
      insertRow('order_items', {
        order_id,
        product_id: product.id,
        product_name: product.name,
        quantity,
        unit_price: 1,
        subtotal: 1,
        total: 1,
        ...line,
      });
    };
    sell(menu.tea, 2, { created_at: '2026-02-08 12:00:00' });
    sell(menu.tea, 1, {}, { status: null });
    sell(menu.beans, 0.25);
    sell(menu.cake, 1, { created_at: '2026-02-08 11:59:59' });
    sell(menu.cake, 1, { status: 'cancelled' });
    sell(menu.cake, 1, {}, { status: 'refunded' });
    sell(menu.cake, -1);
    const counts = { [menu.tea.id]: 3, [menu.beans.id]: 0.25 };
    expect(await shop.owner.get('/api/products/popularity').ok()).toEqual({ days: 30, counts });
  });
});
