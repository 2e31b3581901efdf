import { describe, expect, test } from 'vitest';
import { parseAppliedCharges, receiptChargeLines, serializeAppliedCharges, totalAppliedCharges } from './breakdown.ts';
import { normalizeChargeDefinitions, parseStoredChargeDefinitions } from './definitions.ts';
import { type ChargeRequest, calculateAppliedCharges, chargeIdsAfterToggle, resolveOrderCharges } from './engine.ts';

const SERVICE = {
  id: 'service_charge',
  name: 'Service',
  type: 'percentage',
  value: 10,
  calculation_basis: 'net',
  order_types: ['dine_in'],
};
const BAG = { ...SERVICE, id: 'packaging_charge', name: 'Bag', type: 'fixed', value: 0.99, is_optional: true };

function resolve(definitions: object[], request: Partial<ChargeRequest> = {}) {
  return resolveOrderCharges({
    definitions: normalizeChargeDefinitions(definitions),
    orderType: 'dine_in',
    subtotal: 45.5,
    discountAmount: 5,
    currency: 'USD',
    ...request,
  });
}

describe('definitions', () => {
  test('are stored in one normal form', () => {
    const typed = { ...SERVICE, id: ' Service_Charge ', name: ' Service ', value: '12.5', tax_category_id: ' ' };
    const twiceEncoded = JSON.stringify(JSON.stringify([{ ...typed, order_types: ['online', 'dine_in', 'online'] }]));
    expect(JSON.stringify(normalizeChargeDefinitions(twiceEncoded))).toBe(
      '[{"id":"service_charge","name":"Service","type":"percentage","value":12.5,"calculation_basis":"net",' +
        '"order_types":["online","dine_in"],"is_optional":false,"is_default_active":true,"tax_category_id":null,' +
        '"is_active":true}]',
    );
  });

  test.each([
    [{ id: 7 }, 'Charge id must be a string'],
    [{ id: 'a b', type: 'x' }, 'Charge id must match ^[a-z0-9_-]+$'],
    [{ id: 'a'.repeat(65) }, 'Charge id must be at most 64 characters'],
    [{ id: 'PACKAGING_CHARGE' }, 'Duplicate charge id: packaging_charge'],
    [{ type: 'flat', value: -1 }, 'Charge type must be percentage or fixed'],
    [{ calculation_basis: undefined }, 'Charge calculation_basis must be net or gross'],
    [{ value: ' ', name: 7 }, 'Charge value must be a finite number'],
    [{ value: -1 }, 'Charge value must be zero or greater'],
    [{ value: 100.01 }, 'Charge value must be between 0 and 100'],
    [{ type: 'fixed', value: 1e14 }, 'Charge amount exceeds the supported currency precision'],
    [{ name: ' ' }, 'Charge name is required'],
    [{ name: 'n'.repeat(81) }, 'Charge name must be at most 80 characters'],
    [{ order_types: [] }, 'Charge must apply to at least one order type'],
    [{ order_types: Array(5).fill('online') }, 'Charge cannot apply to more than 4 order types'],
    [{ order_types: ['bar'] }, 'Charge order_types must be one of dine_in, takeaway, delivery, online'],
  ])('%j spoils the whole list', (fault, message) => {
    const list = [BAG, { ...SERVICE, ...fault }];
    expect(() => normalizeChargeDefinitions(list)).toThrow(message);
    expect(parseStoredChargeDefinitions(JSON.stringify(list))).toEqual([]);
  });

  test.each([
    ['{', 'Charges must be valid JSON'],
    [{}, 'Charges must be an array'],
    [[[]], 'Each charge must be an object'],
    [Array(51).fill(null), 'At most 50 charges may be configured'],
  ])('something other than a list of charges is refused (%#)', (input, message) => {
    expect(() => normalizeChargeDefinitions(input)).toThrow(message);
  });
});

test.each([
  [10, 'net', 45.5, 'USD', 4.05],
  [10, 'gross', 45.5, 'USD', 4.55],
  [10, 'net', 3, 'USD', 0],
  [12.5, 'gross', 19.99, 'USD', 2.5],
  [0.5, 'gross', 1, 'USD', 0.01],
  // 3000 × 1.15 / 100 is 34.49999… in doubles.
  [1.15, 'gross', 30, 'USD', 0.35],
  [5e-7, 'gross', 1e6, 'USD', 0.01],
  [10, 'gross', 1234, 'JPY', 123],
  [2.5, 'gross', 12.345, 'KWD', 0.309],
])('%d percent %s of %d %s less 5 is %d', (value, calculation_basis, subtotal, currency, amount) => {
  const { columns } = resolve([{ ...SERVICE, value, calculation_basis }], { subtotal, currency });
  expect(columns.service_charge).toBe(amount);
});

test('the breakdown keeps its byte form and fills the standard columns', () => {
  const others = [0.1, 0.2].map((value, index) => ({ ...BAG, id: `fee${index}`, value }));
  const { charges, columns } = resolve([SERVICE, BAG, ...others], {
    waivedIds: ['service_charge', 'packaging_charge'],
  });

  expect(serializeAppliedCharges(charges.slice(0, 2))).toBe(
    '[{"id":"service_charge","name":"Service","type":"percentage","amount":4.05,"calculation_basis":"net",' +
      '"waived":false,"tax_category_id":null,"rate":10},{"id":"packaging_charge","name":"Bag","type":"fixed",' +
      '"amount":0,"calculation_basis":"net","waived":true,"tax_category_id":null}]',
  );
  expect(columns).toEqual({ service_charge: 4.05, packaging_charge: 0, other_charges: 0.3 });
  expect(totalAppliedCharges(charges)).toBe(4.35);
  expect(receiptChargeLines(charges).map(({ id }) => id)).toEqual(['service_charge', 'fee0', 'fee1']);
});

test("the cashier's choices survive a recomputation until they are toggled", () => {
  const list = [{ ...SERVICE, is_default_active: false }, BAG];
  const definitions = normalizeChargeDefinitions(list);
  const placed = resolve(list, { optedInIds: ['service_charge'], waivedIds: ['packaging_charge'] });
  const existingBreakdown = serializeAppliedCharges(placed.charges);
  const toggled = (toggle: { chargeId: string; waived?: boolean; applied?: boolean }) =>
    resolve(list, { existingBreakdown, ...chargeIdsAfterToggle({ existingBreakdown, definitions, toggle }) });

  expect(resolve(list, { existingBreakdown, subtotal: 105 }).charges.map(({ amount }) => amount)).toEqual([10, 0]);
  expect(toggled({ chargeId: 'packaging_charge', waived: false }).columns).toMatchObject({
    service_charge: 4.05,
    packaging_charge: 0.99,
  });
  expect(toggled({ chargeId: 'service_charge', applied: false })).toMatchObject({
    charges: [{ id: 'packaging_charge', waived: true }],
    columns: { service_charge: 0 },
    ownsServiceChargeColumn: true,
  });
});

test.each([[[]], [[{ ...SERVICE, is_active: false }]], [[{ ...SERVICE, order_types: ['online'] }]]])(
  'a charge no longer in force is never applied anew but stays frozen on an order that has it (%#)',
  (definitions) => {
    const { charges } = resolve([SERVICE]);
    expect(resolve(definitions)).toMatchObject({ charges: [], configured: false, ownsServiceChargeColumn: false });
    expect(resolve(definitions, { existingBreakdown: charges, subtotal: 900 })).toMatchObject({
      charges,
      configured: true,
    });
  },
);

test('a damaged breakdown loses only what cannot be read', () => {
  const [sound] = resolve([SERVICE]).charges;
  expect(parseAppliedCharges([{ ...sound, amount: '4.05' }, null, sound])).toEqual([sound]);
  for (const stored of [null, '{', '{}']) expect(parseAppliedCharges(stored)).toEqual([]);
});

test('charges that cannot be added exactly fail the operation', () => {
  const huge = ['a', 'b'].map((id) => ({ ...BAG, id, value: 8e13 }));
  expect(() => resolve(huge)).toThrow('Combined charge amounts exceed the supported currency precision');
});

test.each([
  [3, 1.235],
  [9, 1.24],
])('a till that prices its cart at %d decimals gets %d', (currencyDecimals, amount) => {
  const cart = { orderType: 'dine_in', subtotal: 12.346, discountAmount: 0, currencyDecimals };
  const definitions = normalizeChargeDefinitions([SERVICE]);
  expect(calculateAppliedCharges({ ...cart, definitions })).toMatchObject([{ amount }]);
});
