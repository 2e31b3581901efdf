/*
 * Follows a recipe from its saving through the API to the snapshot that a sold line keeps, and on
 * to the supplies and costs derived from it. A snapshot is built once for a line, and depleting,
 * restoring and scaling then work from it alone, so later changes to the recipe cannot alter them.
 * resolveOrderItemCost prefers the snapshot and turns to pack or catalog prices only when there is
 * none. An unknown cost stays null throughout.
 */
import { assert, expect, it } from 'vitest';
import { withTxn } from '../../src/db/connection.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { parseRecipeSnapshot, scaleRecipeSnapshot } from '../../src/rules/stock/recipe-snapshot.ts';
import { resolveOrderItemCost } from '../../src/shop/stock/line-cost.ts';
import { applyRecipeSnapshot, buildRecipeSnapshot } from '../../src/shop/stock/recipe-snapshots.ts';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupply, setRecipe, stockOf } from '../support/stock.ts';

let coffee: Json;
let beans: Json;
let cup: Json;

/**
 * Beans have a price and Cup has none, which makes any recipe with a cup impossible to cost. The
 * catalog price of 9 is far from every recipe cost here, so it would stand out if it were used by
 * mistake.
 */
const shop = useShop({
  async prepare({ owner }) {
    coffee = await addProduct(owner, { name: 'Coffee', cost_price: 9 });
    beans = await addSupply(owner, { stock_quantity: 40, unit_cost: 0.0175 });
    cup = await addSupply(owner, { name: 'Cup', base_unit: 'each' });
    sql('UPDATE supplies SET takeaway_only = 1 WHERE id = ?').run(cup.id);
  },
});

const path = () => `/api/recipes/product/${coffee.id}`;
const NO_COST = { ingredientCost: null, ingredientCostKnown: 0 };

it('saves, costs, replaces and deletes a recipe', async () => {
  // 0.2 kg is 200 g, which at 0.0175 costs 3.5. Spread over a yield of 4 that is 0.875, shown as
  // 0.88.
  const items = [{ supplyId: beans.id, quantity: '0.2', unit: 'kg' }];
  const { recipe } = await shop.owner.put(path(), { items, yield_quantity: 4, is_active: false }).ok();
  expect(recipe).toMatchObject({
    product_name: 'Coffee',
    is_active: 0,
    cost_known: true,
    total_cost: 3.5,
    unit_cost: 0.88,
  });
  expect(recipe.items).toMatchObject([{ quantity: 0.2, unit: 'kg', quantity_in_base: 200, component_cost: 3.5 }]);
  // An inactive recipe yields no snapshot, even though it is saved and fully costed.
  expect(buildRecipeSnapshot(coffee.id, 1)).toBeNull();

  // Saving again keeps the recipe's id but replaces its items, yield and active state. The cup has
  // no price, so the new cost is unknown.
  const replaced = await setRecipe(shop.owner, coffee, [[cup, 1]]);
  expect(replaced).toMatchObject({
    id: recipe.id,
    yield_quantity: 1,
    is_active: 1,
    cost_known: false,
    unit_cost: null,
  });
  expect(await shop.owner.get('/api/recipes').ok()).toEqual({ recipes: [replaced] });
  await shop.owner.delete(path()).ok();
  expect(await shop.owner.get(path()).ok()).toEqual({ recipe: null });
  expect(await shop.owner.delete(path())).toMatchObject({ status: 404, body: { code: 'recipe_not_found' } });
});

it('keeps the recipe whole when a save is refused', async () => {
  const recipe = await setRecipe(shop.owner, coffee, [[beans, 18]]);
  const item = { supply_id: beans.id, quantity: 1, unit: 'g' };
  // Each body breaks one rule, and the reply must carry both the message and a stable code. The
  // recipe is read only after all the refusals, so a save that removed the old items before
  // checking the new ones would show.
  const cases = [
    [{ items: [] }, 'items must contain at least one supply', 'items_missing'],
    [{ items: [null] }, 'each item requires a supply_id', 'supply_id_missing'],
    [{ items: [item, item] }, 'duplicate supply_id in recipe', 'duplicate_supply'],
    [{ items: [{ ...item, supply_id: 'x' }] }, 'Supply x not found', 'supply_not_found'],
    [{ items: [{ ...item, quantity: 0 }] }, 'item.quantity must be greater than zero', 'quantity_invalid'],
    [{ items: [{ ...item, unit: 'oz' }] }, 'item.unit must be one of: each, g, kg, ml, l', 'unit_invalid'],
    [
      { items: [{ ...item, unit: 'l' }] },
      'Cannot convert between units of different dimensions (l → g)',
      'unit_mismatch',
    ],
    [{ items: [item], yield_quantity: null }, 'yield_quantity must be a finite number', 'yield_invalid'],
  ] as const;
  for (const [body, error, code] of cases) expect((await shop.owner.put(path(), body)).body).toEqual({ error, code });
  expect(await shop.owner.get(path()).ok()).toEqual({ recipe });
});

it('gives back exactly what a line took, whatever has become of the recipe and the supply', async () => {
  await setRecipe(shop.owner, coffee, [[beans, 18]]);
  // Passes through JSON as a stored snapshot would. The quantity is 18 g × 2 sold × a multiplier
  // of 1.5 = 54 g, and the cost is 54 × 0.0175 = 0.945, which becomes 0.95 for the line.
  const snapshot = parseRecipeSnapshot(JSON.stringify(buildRecipeSnapshot(coffee.id, 2, 1.5)));
  assert(snapshot);
  expect(snapshot.components).toMatchObject([{ quantity: 54, base_unit: 'g', unit_cost: 0.0175, line_cost: 0.945 }]);
  expect(resolveOrderItemCost(snapshot, null)).toEqual({ ingredientCost: 0.95, ingredientCostKnown: 1 });
  const apply = (direction: 'deplete' | 'restore') =>
    withTxn(() => applyRecipeSnapshot(snapshot, { direction, actorUserId: shop.owner.id, referenceId: 1 }));

  apply('deplete');
  // 40 - 54: a sale may take a supply below zero.
  expect(stockOf('supplies', beans.id)).toBe(-14);
  // With the recipe and the supply both deleted, the restore has only the snapshot to go by, and
  // it still has to return the full 54 g.
  await shop.owner.delete(path()).ok();
  await shop.owner.delete(`/api/supplies/${beans.id}`).ok();
  apply('restore');
  expect(stockOf('supplies', beans.id)).toBe(40);

  expect(scaleRecipeSnapshot(snapshot, 2 / 3, 2)).toMatchObject({
    total_ingredient_cost: 0.63,
    components: [{ quantity: 36, line_cost: 0.63 }],
  });
});

it('leaves packaging out of a dine-in line, and never guesses a recipe’s cost', async () => {
  await setRecipe(shop.owner, coffee, [
    [beans, 20],
    [cup, 1],
  ]);
  const sold = { productId: coffee.id, quantity: 1 };
  // The unpriced cup makes the whole cost unknown. The catalog's 9 must not fill the gap, although
  // the sold product is passed in.
  expect(resolveOrderItemCost(buildRecipeSnapshot(coffee.id, 1), null, sold)).toEqual(NO_COST);
  // Dining in drops the takeaway_only cup, leaving 20 g × 0.0175 = 0.35.
  expect(buildRecipeSnapshot(coffee.id, 1, 1, { dineIn: true })).toMatchObject({ total_ingredient_cost: 0.35 });
  expect(() => buildRecipeSnapshot(coffee.id, 1, 0)).toThrow('recipe multiplier must be a positive finite number');

  // The yen has no decimals, so 200 g of beans at 3.5 are rounded to 4.
  upsertSettings({ currency: 'JPY' });
  expect(buildRecipeSnapshot(coffee.id, 10, 1, { dineIn: true })).toMatchObject({ total_ingredient_cost: 4 });
  await setRecipe(shop.owner, coffee, [[cup, 1]]);
  // When dining in removes the only component, there is no snapshot at all, rather than an empty
  // one.
  expect(buildRecipeSnapshot(coffee.id, 1, 1, { dineIn: true })).toBeNull();
});

it('costs a line without a recipe by the last pack price, else by the catalog', async () => {
  const variants = [
    { name: 'Dear', price: 9, cost_price: 4 },
    { name: 'Plain', price: 5, cost_price: 0 },
  ];
  const cola = await addStockedProduct(shop.owner, 'Cola', 0, { cost_price: 0.7, variants });
  const cost = (variantId?: string) =>
    resolveOrderItemCost(
      null,
      { productId: cola.id, deductedQuantity: 3 },
      { productId: cola.id, variantId, quantity: 3 },
    ).ingredientCost;
  const price = (last_pack_cost_cents: number) =>
    shop.owner.put(`/api/purchasing/products/${cola.id}`, { pack_size: 12, last_pack_cost_cents }).ok();

  // 1200 cents for a pack of 12 is 1.00 each, so 3 cost 3 and the catalog's 0.7 is passed over.
  await price(1200);
  expect(cost()).toBe(3);
  // A pack price of 0 counts as no price, so the catalog decides: 3 × 0.7 = 2.1, and 3 × 4 = 12
  // for Dear. Plain's own 0 is likewise passed over in favour of the product's 0.7.
  await price(0);
  expect([cost(), cost(cola.variants[0].id), cost(cola.variants[1].id)]).toEqual([2.1, 12, 2.1]);
  expect(resolveOrderItemCost(null, null, { productId: (await addProduct(shop.owner)).id, quantity: 1 })).toEqual(
    NO_COST,
  );
});

it('reads stored snapshots leniently, and scales one without costs without inventing any', () => {
  // Input that is missing, broken or without components gives null instead of an error, so one bad
  // stored value does not stop its reader.
  for (const raw of [null, '', '{', 'null', '[]', '{}']) expect(parseRecipeSnapshot(raw)).toBeNull();
  const old = parseRecipeSnapshot('{"components":[{"supply_id":"s","quantity":10}]}');
  assert(old);
  // A third of 10 is kept to six decimals. The strict comparison also rejects cost keys that are
  // present but undefined, which toEqual would let through.
  expect(scaleRecipeSnapshot(old, 1 / 3, 2)).toStrictEqual({ components: [{ supply_id: 's', quantity: 3.333333 }] });
});
