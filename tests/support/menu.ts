import type { Client, Json } from './client.ts';

type Changes = Record<string, unknown>;

/** Creates a product at 5.00 unless told otherwise, and gives its record. */
export async function addProduct(by: Client, changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/products', { name: 'Product', price: 5, ...changes }).ok()).product;
}

export async function addCategory(by: Client, changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/categories', { name: 'Category', ...changes }).ok()).category;
}

export async function addAddonGroup(by: Client, changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/addon-groups', { name: 'Group', ...changes }).ok()).addon_group;
}

export type Menu = Awaited<ReturnType<typeof createMenu>>;

/**
 * A small menu with round prices and no tax categories. Every member is the API's record of it.
 *
 * | Category | Product                     | Price        | Notes                                       |
 * |----------|-----------------------------|--------------|---------------------------------------------|
 * | drinks   | coffee                      | 4            | offers `extras`                             |
 * | drinks   | tea                         | 3            |                                             |
 * | drinks   | latte (`small`, `large`)    | 4 and 6      | offers `extras`; `large` costs 7 online     |
 * | food     | sandwich                    | 10           | cost 4                                      |
 * | food     | cake                        | 5            | cost 2; tracked, 20 in stock, low at 3      |
 * | food     | beans                       | 20 a kg      | sold in fractions                           |
 *
 * `extras` is optional, up to three, repeats allowed: `shot` at 1, and `oatMilk` at 0.50 (tracked, 50 in stock).
 */
export async function createMenu(by: Client) {
  const drinks = await addCategory(by, { name: 'Drinks', sort_order: 1 });
  const food = await addCategory(by, { name: 'Food', sort_order: 2 });
  const extras = await addAddonGroup(by, {
    name: 'Extras',
    max_selection: 3,
    allow_multiple_quantities: true,
    addons: [
      { name: 'Extra shot', price: 1 },
      { name: 'Oat milk', price: 0.5, track_inventory: true, stock_quantity: 50 },
    ],
  });
  const drink = (changes: Changes) => addProduct(by, { category_id: drinks.id, ...changes });
  const dish = (changes: Changes) => addProduct(by, { category_id: food.id, ...changes });

  const coffee = await drink({ name: 'Coffee', price: 4, addon_group_ids: [extras.id] });
  const tea = await drink({ name: 'Tea', price: 3 });
  const variants = [
    { name: 'Small', price: 4 },
    { name: 'Large', price: 6, online_price: 7 },
  ];
  const latte = await drink({ name: 'Latte', price: 4, addon_group_ids: [extras.id], variants });
  const sandwich = await dish({ name: 'Sandwich', price: 10, cost_price: 4 });
  const stocked = { track_inventory: true, stock_quantity: 20, low_stock_threshold: 3 };
  const cake = await dish({ name: 'Cake', price: 5, cost_price: 2, ...stocked });
  const beans = await dish({ name: 'Beans', price: 20, sale_unit: 'kg', allow_fractional_quantity: true });

  const [shot, oatMilk] = extras.addons;
  const [small, large] = latte.variants;
  return { drinks, food, extras, shot, oatMilk, coffee, tea, latte, small, large, sandwich, cake, beans };
}
