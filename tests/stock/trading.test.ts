/** Stock as real orders, refunds and deliveries move it. */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { forgetRequestCounts } from '../../src/api/http/request-limit.ts';
import { TERMINAL_ITEM_STATUSES } from '../../src/rules/orders/item-statuses.ts';
import { edit, linePath, orderPath } from '../orders/change-steps.ts';
import { backUp, restore, useBackupShop } from '../support/backup.ts';
import type { Call, Json } from '../support/client.ts';
import { addAddonGroup, addProduct } from '../support/menu.ts';
import { column, rows } from '../support/rows.ts';
import { billOrder, line, placeOrder, sell } from '../support/sale.ts';
import { APPROVAL_PINS } from '../support/shop.ts';
import { addStockedProduct, addSupplier, addSupply, expectSoundLedger, setRecipe, stockOf } from '../support/stock.ts';

const BY_WEIGHT = { sale_unit: 'kg', allow_fractional_quantity: true };

let flour: Json;
let cheese: Json;
let slice: Json;
let pie: Json;
let cream: Json;
let supplier: Json;

const shop = useBackupShop({
  async prepare({ owner }) {
    flour = await addSupply(owner, { name: 'Flour', stock_quantity: 1000, unit_cost: 0.01 });
    supplier = await addSupplier(owner);
    const addons = [{ name: 'Cream', price: 1, track_inventory: true, stock_quantity: 10.1 }];
    const toppings = await addAddonGroup(owner, { addons });
    [cream] = toppings.addons;
    cheese = await addStockedProduct(owner, 'Cheese', 10.1, BY_WEIGHT);
    slice = await addProduct(owner, { inventory_product_id: cheese.id, inventory_deduction_quantity: 0.07 });
    const variants = [
      { name: 'Whole', price: 9, track_inventory: true, stock_quantity: 4, recipe_multiplier: 1.5 },
      { name: 'Cheesy', price: 6, inventory_product_id: cheese.id, inventory_deduction_quantity: 0.3 },
    ];
    pie = await addProduct(owner, { name: 'Pie', variants, addon_group_ids: [toppings.id] });
    await setRecipe(owner, pie, [[flour, 100]], { yield_quantity: 3 });
  },
});

const pieLine = (variant: number, quantity: number) =>
  line(pie, quantity, { variant_id: pie.variants[variant].id, addons: [{ id: cream.id }] });

const refundLine = (billId: unknown, item: Json) =>
  shop.owner.post('/api/refunds', {
    bill_id: billId,
    order_item_id: item.id,
    method: 'cash',
    restock: true,
    approver_id: shop.owner.id,
    override_pin: APPROVAL_PINS.owner,
  });

it('gives back what a line took, to the pool it took it from, whatever has changed since', async () => {
  const { owner } = shop;
  const [whole, cheesy] = pie.variants;
  const levels = () => [
    stockOf('product_variants', whole.id),
    stockOf('products', cheese.id),
    stockOf('addons', cream.id),
    stockOf('supplies', flour.id),
  ];
  const open = await placeOrder(owner, [pieLine(0, 2), line(slice)]);
  const { order, bill } = await sell(owner, [pieLine(1, 3)]);
  // Flour: 2 × 1.5 and 3 pies, of which three take 100 g. Cheese: 0.07 for the slice and 3 × 0.3.
  expect(levels()).toEqual([2, 9.13, 5.1, 800]);

  const ham = await addStockedProduct(owner, 'Ham', 5);
  const relinked = [whole, cheesy].map(({ id, name }) => ({ id, name, price: 1, inventory_product_id: ham.id }));
  await owner.put(`/api/products/${pie.id}`, { variants: relinked }).ok();
  await owner.put(`/api/supplies/${flour.id}`, { unit_cost: 5 }).ok();
  await setRecipe(owner, pie, [[flour, 999]]);

  await owner.patch(linePath(open.items[0], 'cancel')).ok();
  expect(levels()).toEqual([4, 9.13, 7.1, 900]);
  await refundLine(bill.id, order.items[0]).ok();
  expect([...levels(), stockOf('products', ham.id)]).toEqual([4, 10.03, 10.1, 1000, 5]);
  expect(column('SELECT ingredient_cost FROM order_items WHERE recipe_snapshot IS NOT NULL')).toEqual([1, 1]);
});

it('accounts for every unit through a long day of trade, and restores the backup of it', async () => {
  const { owner } = shop;
  const pick = (query: string, dice: number): Json => {
    const found = rows(query);
    return found[dice % found.length] ?? { id: 0, order_id: 0 };
  };
  const lineOf = (dice: number, condition: string, paid: boolean) =>
    pick(
      `SELECT i.id, i.order_id, b.id AS bill_id FROM order_items i
       JOIN orders o ON o.id = i.order_id AND o.status != 'cancelled' LEFT JOIN bills b ON b.order_id = o.id
       WHERE ${condition} AND (b.paid_amount > 0) IS ${paid ? 1 : 'NOT 1'} ORDER BY i.id`,
      dice,
    );
  const pending = (dice: number) => lineOf(dice, "i.status = 'pending'", false);
  const cart = (dice: number) => [
    line(cheese, (dice % 997) / 1000 + 0.5),
    line(slice, 1 + (dice % 3)),
    pieLine(dice % 2, 1 + (dice % 4)),
  ];
  const consigned = { payment_mode: 'consignment', pack_cost_cents: 333, supplier_id: supplier.id };

  const actions: Record<string, (dice: number) => Call | Promise<{ status: number }>> = {
    order: (dice) => owner.post('/api/orders', { type: 'takeaway', items: cart(dice) }),
    async pay(dice) {
      const bill = await billOrder(owner, await placeOrder(owner, cart(dice)));
      return owner.post(`/api/bills/${bill.id}/payments`, { payments: [{ method: 'cash' }] });
    },
    edit: (dice) => edit(owner, pending(dice), { quantity: 1 + (dice % 5) }),
    cancelLine: (dice) => owner.patch(linePath(pending(dice), 'cancel')),
    cancelOrder: (dice) => owner.patch(orderPath({ id: pending(dice).order_id }, 'status'), { status: 'cancelled' }),
    restoreLine: (dice) => owner.patch(linePath(lineOf(dice, "i.status = 'cancelled'", false), 'restore')),
    refund(dice) {
      const item = lineOf(dice, "i.status != 'refunded' AND i.total > 0", true);
      return refundLine(item.bill_id, item);
    },
    deliver: (dice) => owner.post(`/api/purchasing/products/${cheese.id}/receive`, { ...consigned, packs: dice / 70 }),
    deliverFlour: (dice) => owner.post(`/api/purchasing/supplies/${flour.id}/receive`, { packs: dice / 3 }),
    giveBack: (dice) =>
      owner.post('/api/purchasing/consignment/return', { product_id: cheese.id, quantity: dice / 700 }),
    count: (dice) =>
      owner.post('/api/supplies/counts', {
        counts: [{ supply_id: flour.id, quantity: dice / 7 }],
        product_counts: [{ product_id: pie.id, variant_id: pie.variants[0].id, quantity: dice % 20 }],
      }),
  };

  const succeeded = new Set<string>();
  const step = fc.tuple(fc.constantFrom(...Object.entries(actions)), fc.noBias(fc.integer({ min: 1, max: 1000 })));
  for (const [[name, act], dice] of fc.sample(step, { seed: 17, numRuns: 200 })) {
    forgetRequestCounts();
    const { status } = await act(dice);
    expect(status, name).toBeLessThan(500);
    if (status < 300) succeeded.add(name);
  }
  expect([...succeeded].sort()).toEqual(Object.keys(actions).sort());

  expectSoundLedger('inventory_movements');
  expectSoundLedger('supply_movements');
  // The kitchen has started nothing and every refund restocks, so only the lines that stand have used anything.
  const standing = `order_items WHERE status NOT IN ('${TERMINAL_ITEM_STATUSES.join("', '")}')`;
  const total = (query: string) => Number(column(query)[0]);
  expect(
    total("SELECT -TOTAL(quantity_delta) FROM inventory_movements WHERE reference_type = 'order_item'"),
  ).toBeCloseTo(
    total(`SELECT TOTAL(inventory_deducted_quantity + IIF(product_id = '${pie.id}', quantity, 0)) FROM ${standing}`),
    4,
  );
  expect(total("SELECT -TOTAL(quantity_delta) FROM supply_movements WHERE reference_type = 'order_item'")).toBeCloseTo(
    total(`SELECT TOTAL(recipe_snapshot ->> '$.components[0].quantity') FROM ${standing}`),
    4,
  );

  const ledger = rows('SELECT * FROM inventory_movements');
  expect((await restore(shop, await backUp(shop))).body).toMatchObject({ success: true });
  expect(rows('SELECT * FROM inventory_movements')).toEqual(ledger);
}, 120_000);
