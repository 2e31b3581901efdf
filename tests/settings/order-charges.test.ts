/*
 * Resolves the charges of an order from the saved configuration and checks which amounts may be
 * overwritten. A charge listed in the order's breakdown counts as configured and can change or go;
 * an amount typed in without such an entry, like the packaging charge here, is kept.
 */
import { expect, it } from 'vitest';
import { asTakeaway, resolveEngineCharges, withoutCharges } from '../../src/shop/orders/charges.ts';
import { useShop } from '../support/shop.ts';

const common = { calculation_basis: 'net', order_types: ['dine_in'] };
const CHARGES = [
  { ...common, id: 'service_charge', name: 'Service', type: 'percentage', value: 10 },
  { ...common, id: 'cover', name: 'Cover', type: 'fixed', value: 1.5 },
  { ...common, id: 'box', name: 'Box', type: 'fixed', value: 0.4, order_types: ['takeaway'] },
];

useShop({ prepare: (shop) => shop.owner.put('/api/settings/charges', CHARGES).ok() });

/** Its packaging charge was typed in at the till. */
const ORDER = { type: 'dine_in', service_charge: 0, packaging_charge: 2, charges_breakdown: null };

it('prices the configured charges and leaves a typed-in amount alone', () => {
  // Ten percent of 50 less 10 is 4. The cover charge has no column of its own and lands in
  // `other_charges`; the box is for takeaway.
  const update = resolveEngineCharges(ORDER, 50, 10);
  expect(update?.columns).toEqual({ service_charge: 4, packaging_charge: 2, other_charges: 1.5 });
  expect(update?.chargeColumnOverrides).toEqual({ service_charge: 4 });
  expect(update && withoutCharges(update)).toMatchObject({
    columns: { service_charge: 0, packaging_charge: 2, other_charges: 0 },
    chargesJson: '[]',
  });
});

it('has no say in an order of a type without charges', () => {
  expect(resolveEngineCharges({ ...ORDER, type: 'delivery' }, 50, 0)).toBeNull();
});

it('drops the dine-in service charge from an order that becomes a takeaway', () => {
  // First priced as dine-in, at 10 percent of 50, so that the breakdown records the 5 as a
  // configured charge.
  const dineIn = {
    ...ORDER,
    service_charge: 5,
    charges_breakdown: resolveEngineCharges(ORDER, 50, 0)?.chargesJson ?? null,
  };
  expect(resolveEngineCharges(asTakeaway(dineIn), 50, 0)?.columns).toEqual({
    service_charge: 0,
    packaging_charge: 2,
    other_charges: 0.4,
  });
});
