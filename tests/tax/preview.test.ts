/*
 * Checks the figures and refusals of the cart preview endpoint against a shop with a ten percent
 * tax. The products are written straight to the database, and whether that happens before or after
 * tax is enabled decides which of them have a tax category. The tests then post carts and compare
 * the returned lines and summary; placing an order is not part of it. One shared cart serves the
 * plain, discounted and untaxed cases, so their totals can be compared with each other.
 */
import { describe, expect, it } from 'vitest';
import { insertRow } from '../../src/db/sql.ts';
import { useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import { storeProduct } from './catalog-rows.ts';

/**
 * Enabling tax gives a category to the products that exist by then. The card is stored afterwards
 * and stays uncategorised, so moving that line up would make it taxable.
 */
const shop = useShop({
  async prepare({ owner }) {
    storeProduct('soup', 10);
    storeProduct('wine', 22, { tax_behavior: 'inclusive' });
    storeProduct('milk', 3, { tax_behavior: 'exempt' });
    storeProduct('tea', 1);
    await enableTax(owner, { charges: ['delivery', 'service_charge'] });
    storeProduct('card', 5);
    // The pot has a separate online price and the cup is inactive; the price and refusal tests
    // below depend on both.
    insertRow('product_variants', { id: 'pot', product_id: 'tea', name: 'Pot', price: 6, online_price: 7 });
    insertRow('product_variants', { id: 'cup', product_id: 'tea', name: 'Cup', price: 2, is_active: 0 });
  },
});

const preview = (body: object) => shop.owner.post('/api/tax/preview', body);
const soup = [{ product_id: 'soup' }];
/**
 * The unknown product and the bare 7 are dropped without an error, leaving four lines. The
 * delivery charge is given as text and is still read as 4.
 */
const cart = {
  items: [
    { product_id: 'soup', quantity: 2 },
    ...['wine', 'milk', 'card', 'gone'].map((id) => ({ product_id: id })),
    7,
  ],
  delivery_charge: '4.00',
  packaging_charge: 1,
};

describe('the cart preview', () => {
  it('taxes exclusive, inclusive, exempt and uncategorised lines and the charges that have a category', async () => {
    const cashier = await shop.as('cashier');
    const { items, summary } = await cashier.post('/api/tax/preview', cart).ok();
    expect(items).toMatchObject([
      { subtotal: 20, tax_amount: 2, tax_type: 'exclusive', total: 22 },
      { subtotal: 22, tax_amount: 2, tax_type: 'inclusive', total: 22 },
      { tax_amount: 0, tax_type: 'none', total: 3 },
      { tax_amount: 0, tax_type: 'none', total: 5 },
    ]);
    // Tax is 2 on the soup, 2 inside the wine and 0.40 on the delivery; packaging has no category.
    // The total is 50 + 5 of charges + 2.40, since the wine already contains its tax.
    expect(summary).toEqual({
      subtotal: 50,
      discount_amount: 0,
      discounted_subtotal: 50,
      tax_amount: 4.4,
      tax_breakdown: [{ title: 'VAT', rate: 10, amount: 4.4 }],
      packaging_charge: 1,
      delivery_charge: 4,
      service_charge: 0,
      round_off: 0,
      total: 57.4,
      stamp_reward_amount: 0,
    });
  });

  it('discounts the tax on items in the summary only', async () => {
    const { items, summary } = await preview({ ...cart, discount_type: 'percentage', discount_value: 25 }).ok();
    expect(items[0].tax_amount).toBe(2);
    // A quarter off turns the 4.00 on the items into 3.00, while the delivery keeps its full 0.40.
    // The total is 37.50 + 5 of charges + 1.50 on the soup + 0.40.
    expect(summary).toMatchObject({ discount_amount: 12.5, discounted_subtotal: 37.5, tax_amount: 3.4, total: 44.4 });
  });

  it('taxes nothing while taxes are off', async () => {
    await shop.set({ taxes_enabled: 'false' });
    // 50 of goods and 5 of charges remain. The inclusive wine keeps its price of 22 and is simply
    // no longer split into net and tax.
    expect((await preview(cart).ok()).summary).toMatchObject({ tax_amount: 0, tax_breakdown: [], total: 55 });
  });

  it('prices variants, overrides, add-ons and stamp gifts', async () => {
    // Each unit costs 5 plus an add-on of 1, so two make 12. The stamp pays for one unit with its
    // add-on, which leaves 6.
    const gift = { price_override: { price: 5 }, quantity: 2, addons: [{ price: 1 }], stamp_reward: true };
    const { items, summary } = await preview({
      online_platform: 'courier',
      items: [
        { product_id: 'tea', variant_id: ' pot ' },
        { product_id: 'soup', price_override: { price: 2.345 } },
        { product_id: 'soup', ...gift },
      ],
    }).ok();
    // Naming an online platform selects the pot's online price of 7 over 6, and the spaces around
    // its id are ignored. The override of 2.345 is rounded to 2.35.
    expect(items).toMatchObject([{ unit_price: 7 }, { unit_price: 2.35 }, { discount_amount: 6, subtotal: 6 }]);
    expect(summary.stamp_reward_amount).toBe(6);
  });

  it('lets the charges engine replace the typed amounts that it owns', async () => {
    const charge = { calculation_basis: 'net', order_types: ['dine_in'] };
    const charges = [
      { ...charge, id: 'service_charge', name: 'Service', type: 'percentage', value: 10 },
      { ...charge, id: 'music', name: 'Music', type: 'fixed', value: 2 },
    ];
    await shop.owner.put('/api/settings/charges', { charges }).ok();
    // The typed 9 gives way to 10 percent of the soup, which is 1. Service is a taxed charge and
    // music is not, so tax is 1.00 + 0.10 and the total 10 + 1 + 2 + 1.10.
    const { summary } = await preview({ items: soup, order_type: 'dine_in', service_charge: 9 }).ok();
    expect(summary).toMatchObject({ service_charge: 1, tax_amount: 1.1, total: 14.1 });
    expect(summary.charges_breakdown).toMatchObject([{ amount: 1 }, { amount: 2 }]);
  });

  it('refuses a bad cart with its own message', async () => {
    const tea = (variant_id?: unknown) => ({ items: [{ product_id: 'tea', variant_id }] });
    // Each body is laid over a valid soup cart, so only the named field is at fault. A null still
    // counts as sent. Unlike a charge, a discount value must be a real number, not text. The last
    // two quantities cover an amount too large to hold exact cents and one that overflows to
    // infinity.
    const cases: [object, string][] = [
      [{ waived_charge_ids: null }, 'order_type must be one of dine_in, takeaway, delivery, online'],
      [
        { order_type: 'online', opted_in_charge_ids: [1] },
        'waived_charge_ids and opted_in_charge_ids must be arrays of charge ids',
      ],
      [{ items: [] }, 'Items are required'],
      [tea(), 'A variant must be selected for tea'],
      [tea(1), 'variant_id must be a string'],
      [tea('mug'), 'Variant mug was not found'],
      [tea('cup'), 'Variant "Cup" is not available'],
      [{ items: [{ product_id: 'soup', variant_id: 'pot' }] }, 'Variant "Pot" is not an option for soup'],
      [{ service_charge: -1 }, 'service_charge charge must be a non-negative finite amount'],
      [{ discount_value: null }, 'discount_type must be percentage or amount'],
      [{ discount_type: 'amount', discount_value: '1' }, 'discount_value must be a finite non-negative number'],
      [{ discount_type: 'percentage', discount_value: 101 }, 'discount_value must not exceed 100 percent'],
      [{ items: [{ product_id: 'soup', quantity: 1e14 }] }, 'Order total exceeds the supported currency precision'],
      [{ items: [{ product_id: 'soup', quantity: 1e308 }] }, 'Order total exceeds the supported currency precision'],
    ];
    for (const [body, error] of cases) {
      expect(await preview({ items: soup, ...body })).toMatchObject({ status: 400, body: { error } });
    }
  });
});
