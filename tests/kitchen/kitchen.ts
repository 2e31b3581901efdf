import { sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import type { Json } from '../support/client.ts';
import { createMenu } from '../support/menu.ts';
import { line, placeOrder } from '../support/sale.ts';
import { type Shop, useShop } from '../support/shop.ts';

/**
 * A shop with two stations: the `barista` works at the `bar` (drinks), the `cook` at the `grill` (food). The `chef` is
 * tied to no station. The bar claims `barTable`; `freeTable` belongs to no station.
 */
export function useKitchen() {
  const prepared: Partial<Awaited<ReturnType<typeof equip>>> = {};
  const shop = useShop({ prepare: async (shop) => Object.assign(prepared, await equip(shop)) });
  return { shop, kitchen: prepared as Required<typeof prepared> };
}

async function equip(shop: Shop) {
  const { owner } = shop;
  const menu = await createMenu(owner);
  const staffed = async (name: string, category: Json, chefName: string) => {
    const chef = await shop.as('chef', chefName);
    const { kitchenStation } = await owner.post('/api/kitchen-stations', { name, category_ids: [category.id] }).ok();
    await owner.put(`/api/kitchen-stations/${kitchenStation.id}/users`, { user_ids: [chef.id] }).ok();
    return [kitchenStation, chef] as const;
  };
  const [bar, barista] = await staffed('Bar', menu.drinks, 'barista');
  const [grill, cook] = await staffed('Grill', menu.food, 'cook');
  const addTable = async (fields: object) => (await owner.post('/api/tables', fields).ok()).table;

  return {
    menu,
    bar,
    grill,
    barista,
    cook,
    chef: await shop.as('chef'),
    barTable: await addTable({ number: 'B1', kitchen_station_id: bar.id }),
    freeTable: await addTable({ number: 'T1' }),
    /** A coffee with an extra shot, and a sandwich. */
    orderMixed: (changes = {}) =>
      placeOrder(owner, [line(menu.coffee, 1, { addons: [{ id: menu.shot.id }] }), line(menu.sandwich)], changes),
  };
}

export const at = (table: Json) => ({ type: 'dine_in', table_id: table.id });

/** The product names of a board, by order. */
export function dishesOf({ orders }: Json): string[][] {
  return orders.map(({ items }: Json) => items.map(({ product_name }: Json) => product_name));
}

/** No route writes this column, but stored databases hold it. */
export function limitToCategories(user: { id: string }, ...categories: Json[]): void {
  sql('UPDATE users SET category_ids = ? WHERE id = ?').run(JSON.stringify(categories.map(({ id }) => id)), user.id);
}

export function voidLine({ id }: Json): void {
  sql("UPDATE order_items SET status = 'voided', voided_at = ? WHERE id = ?").run(now(), id);
}

export function corruptRouting(station: Json): void {
  sql("UPDATE kitchen_stations SET category_ids = '{' WHERE id = ?").run(station.id);
}

/** Stores pending takeaway orders of one line each, all in the current second. */
export function storeOrders(count: number, product: Json): void {
  sql(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
     INSERT INTO orders (order_number, type, status) SELECT hex(randomblob(8)), 'takeaway', 'pending' FROM n`,
  ).run(count);
  sql(
    `INSERT INTO order_items (order_id, product_id, product_name, unit_price, quantity, subtotal, total, status)
     SELECT id, ?, ?, 1, 1, 1, 1, 'pending' FROM orders WHERE id NOT IN (SELECT order_id FROM order_items)`,
  ).run(product.id, product.name);
}
