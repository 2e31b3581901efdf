/*
 * Tests how a bill is divided between checks and how order lines are shown on one. Worked cases go
 * from bare minor units to tax snapshots, lines without a snapshot and the projected tax of a
 * discounted order. Two fast-check properties send random bills through `allocateBill`: one asks
 * that the checks add up to the bill, the other that each check is charged for what it holds. The
 * fixtures are spread into new objects, so the tests share no changing state.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { sumOf } from '../lists.ts';
import { allocateBill, type BillAmounts } from './checks.ts';
import { allocateMinorUnits, allocateSignedMinorUnits, total } from './minor-units.ts';
import { projectOrderItems } from './projection.ts';
import { allocateTaxSnapshotsWithTax } from './snapshots.ts';
import { getPersistedChildTaxBreakdowns, taxBreakdownMinorTotal } from './stored-tax.ts';

const NOTHING: BillAmounts = {
  subtotal: 0,
  tax_amount: 0,
  discount_amount: 0,
  delivery_charge: 0,
  packaging_charge: 0,
  service_charge: 0,
  round_off: 0,
  total: 0,
  charges_breakdown: null,
  tax_snapshot: null,
  tax_breakdown: null,
};

const LINE = {
  status: 'served',
  quantity: 1,
  subtotal: 10,
  total: 10,
  tax_amount: 0,
  tax_type: 'exclusive',
  tax_breakdown: null,
  tax_snapshot: null,
};

/**
 * One record with one line. `taxAmount` starts at '0' whatever the components hold, so a line
 * total in a result must come from summing them.
 */
const snapshot = (amounts: unknown[], line: object = {}) => ({
  lines: [{ taxAmount: '0', taxBehavior: 'exclusive', components: amounts.map((amount) => ({ amount })), ...line }],
});
const parse = (text: string | null | undefined) => JSON.parse(text ?? 'null');

// 7 over three is 2.33 each: the floors make 6, and the first share takes the unit left. For 10
// the remainders are .33 and .67, so the second takes it. Zero weights divide evenly. In floating
// point 0.1 + 0.2 is slightly more than 0.3, yet must count as a tie.
it.each([
  [7, [1, 1, 1], [3, 2, 2]],
  [10, [1, 2], [3, 7]],
  [100, [0, 0], [50, 50]],
  [1, [0.3, 0.1 + 0.2], [1, 0]],
  [5, [], []],
])('divides %i over %j by largest remainder, and its negative alike', (amount, weights, shares) => {
  expect(allocateMinorUnits(amount, weights)).toEqual(shares);
  expect(allocateSignedMinorUnits(-amount, weights)).toEqual(shares.map((share) => 0 - share));
});

// Each component is 5 units, or 2.5 a check. Divided separately, both would give the odd unit to
// the first check, for 6 against 4. Together they give 2 + 3 and 3 + 2. The gross amount is
// divided by itself, 101 into 51 and 50.
it('evens out the components of a tax line, so that no check gets every odd unit', () => {
  const source = JSON.stringify(snapshot(['0.05', '0.05'], { grossAmount: 1.01 }));
  const { snapshots, tax } = allocateTaxSnapshotsWithTax(source, [1, 1], [], 100);
  expect(tax).toEqual([5, 5]);
  expect(snapshots.map(parse)).toEqual([
    { splitAllocation: 'minor-unit-v1', ...snapshot(['0.02', '0.03'], { taxAmount: '0.05', grossAmount: 0.51 }) },
    { splitAllocation: 'minor-unit-v1', ...snapshot(['0.03', '0.02'], { taxAmount: '0.05', grossAmount: 0.5 }) },
  ]);
});

// The first line has a tax of 2 and the second none. They go to different checks, so any tax on
// the second check must come from the bill.
describe('lines without a snapshot', () => {
  const vat = (amount: number) => ({ title: 'VAT', rate: 20, amount });
  const lines = [
    { ...LINE, id: 1, tax_amount: 2, tax_breakdown: JSON.stringify([vat(2)]) },
    { ...LINE, id: 2 },
  ];
  const divide = (source: Partial<BillAmounts>) =>
    allocateBill(
      { ...NOTHING, subtotal: 20, ...source },
      {
        checkCount: 2,
        lines,
        orderLines: lines,
        holdings: (id) => (id === 1 ? [1, 0] : [0, 1]),
        factor: 100,
      },
    );

  // The bill's tax of 3 is the first line's 2 and a levy of 1 that no line has. The levy is
  // halved, and the second check still lists VAT, at 0.
  it('give their tax to the check that holds them, and share what no line explains', () => {
    const levy = (amount: number) => ({ title: 'Levy', rate: 0, amount });
    const checks = divide({ tax_amount: 3, total: 23, tax_breakdown: JSON.stringify([vat(2), levy(1)]) });
    expect(checks.map((check) => [check.tax_amount, check.total, parse(check.tax_breakdown)])).toEqual([
      [2.5, 12.5, [vat(2), levy(0.5)]],
      [0.5, 10.5, [vat(0), levy(0.5)]],
    ]);
  });

  // The lines claim 2 and the bill has 1.5. Their taxes then act as weights of 2 and 0, so the sum
  // stays the bill's.
  it('only guide the division when they claim more tax than the bill has', () => {
    expect(divide({ tax_amount: 1.5, total: 21.5 }).map(({ tax_amount }) => tax_amount)).toEqual([1.5, 0]);
  });

  it('own the same list of a bill after a refund, unless the bill was worked out without the refunded line', () => {
    const taxed = ['refunded', 'served'].map((status, id) => ({ ...LINE, id, status, tax_breakdown: [vat(9)] }));
    expect(getPersistedChildTaxBreakdowns([[vat(1)], [vat(2)]], taxed).get(1)).toEqual([vat(2)]);
    expect(getPersistedChildTaxBreakdowns([[vat(2)]], taxed).get(1)).toEqual([vat(2)]);
  });

  // The discount of 30 uses up the 20 of goods and no more, which leaves the delivery charge of 4
  // as the total.
  it('leave each check its charges under a discount that exceeds the subtotal', () => {
    const checks = divide({ discount_amount: 30, delivery_charge: 4, total: 4, tax_breakdown: '[]' });
    expect(checks).toMatchObject(Array(2).fill({ discount_amount: 15, total: 2 }));
  });
});

it('keeps every column, charge and tax component whole over any split', () => {
  const minor = fc.integer({ min: 0, max: 9999 });
  // `checkCount` is drawn first because `held` needs one entry for each check. The entries may all
  // be zero, which gives a line that no check holds.
  const orders = fc.integer({ min: 2, max: 6 }).chain((checkCount) =>
    fc.record({
      checkCount: fc.constant(checkCount),
      digits: fc.constantFrom(0, 2, 3),
      extras: fc.tuple(minor, minor, minor, minor, fc.integer({ min: -4, max: 4 })),
      sold: fc.array(
        fc.record({
          price: minor,
          taxes: fc.array(fc.integer({ min: 0, max: 500 }), { minLength: 1, maxLength: 3 }),
          itemised: fc.boolean(),
          inclusive: fc.boolean(),
          held: fc.array(fc.integer({ min: 0, max: 3 }), { minLength: checkCount, maxLength: checkCount }),
        }),
        { minLength: 1, maxLength: 5 },
      ),
    }),
  );

  const conserves = fc.property(orders, ({ checkCount, digits, extras, sold }) => {
    const factor = 10 ** digits;
    const [discount, delivery, service, cover, roundOff] = extras;
    const lines = sold.map(({ price, taxes, itemised, inclusive, held }, id) => {
      const tax_type = inclusive ? 'inclusive' : 'exclusive';
      const amounts = taxes.map((tax) => (tax / factor).toFixed(digits));
      return {
        ...LINE,
        id,
        quantity: total(held) || 1,
        subtotal: price / factor,
        total: price / factor,
        tax_type,
        tax_amount: total(taxes) / factor,
        tax_breakdown: taxes.map((tax) => ({ title: 'VAT', amount: tax / factor })),
        tax_snapshot: itemised ? snapshot(amounts, { taxBehavior: tax_type }) : null,
      };
    });
    const subtotal = sumOf(sold, ({ price }) => price);
    const onTop = sumOf(sold, ({ inclusive, taxes }) => (inclusive ? 0 : total(taxes)));
    const source: BillAmounts = {
      ...NOTHING,
      total: (subtotal - Math.min(discount, subtotal) + onTop + delivery + service + cover + roundOff) / factor,
      subtotal: subtotal / factor,
      tax_amount: sumOf(sold, ({ taxes }) => total(taxes)) / factor,
      discount_amount: Math.min(discount, subtotal) / factor,
      delivery_charge: delivery / factor,
      service_charge: service / factor,
      round_off: roundOff / factor,
      charges_breakdown: JSON.stringify([
        { id: 'cover', name: 'Cover', type: 'fixed', calculation_basis: 'net', amount: cover / factor },
      ]),
      tax_snapshot: JSON.stringify(lines.flatMap((line) => line.tax_snapshot ?? [])),
      tax_breakdown: JSON.stringify(lines.map((line) => line.tax_breakdown)),
    };
    const holdings = (id: number) => sold[id]?.held ?? [];
    const division = { checkCount, lines, orderLines: lines, holdings, factor };
    const checks = allocateBill(source, division);

    // Turns a bill into a flat list of minor units: the number columns, then each `amount` inside
    // the JSON columns in order. Checks are added up place by place, so they must have the same
    // components.
    const figures = ({ charges_breakdown, tax_snapshot, tax_breakdown, ...columns }: BillAmounts) => {
      const nested = `${charges_breakdown}${tax_snapshot}${tax_breakdown}`.matchAll(/"amount":"?([-\d.]+)/g);
      return [...Object.values(columns), ...[...nested].map(([, amount]) => amount)].map((amount) =>
        Math.round(Number(amount) * factor),
      );
    };
    const shares = checks.map(figures);
    const expected = figures(source);
    // A figure that a check lacks becomes NaN, so a dropped component fails the test.
    expect(expected.map((_, index) => sumOf(shares, (share) => share[index] ?? Number.NaN))).toEqual(expected);
    // What a total holds beyond discounted goods and charges is exclusive tax, which can be
    // neither negative nor more than the check's whole tax.
    for (const check of checks) {
      const { subtotal, discount_amount, delivery_charge, service_charge, round_off, tax_amount } = check;
      const charged = delivery_charge + service_charge + parse(check.charges_breakdown)[0].amount + round_off;
      const addedTax = Math.round((check.total - (subtotal - discount_amount + charged)) * factor);
      expect(addedTax >= 0 && addedTax <= Math.round(tax_amount * factor)).toBe(true);
    }
  });
  fc.assert(conserves, { seed: 20260310, numRuns: 500 });
});

it('asks of each check what its own lines cost, whatever became of the lines that it does not hold', () => {
  const orders = fc.integer({ min: 2, max: 5 }).chain((checkCount) =>
    fc.record({
      checkCount: fc.constant(checkCount),
      percentOff: fc.constantFrom(0, 10, 35),
      sold: fc.array(
        fc.record({
          price: fc.integer({ min: 1, max: 9999 }),
          rate: fc.constantFrom(0, 5, 20),
          inclusive: fc.boolean(),
          itemised: fc.boolean(),
          // A refunded line is on another check, and has left a record with zero amounts in the check that is divided.
          status: fc.constantFrom('served', 'served', 'refunded', 'cancelled'),
          held: fc.array(fc.integer({ min: 1, max: 3 }), { minLength: checkCount, maxLength: checkCount }),
          skipped: fc.nat(checkCount),
        }),
        { minLength: 1, maxLength: 5 },
      ),
    }),
  );

  const isFair = fc.property(orders, ({ checkCount, percentOff, sold }) => {
    const kept = 1 - percentOff / 100;
    const lines = sold.map(({ price, rate, inclusive, itemised, status, held, skipped }, id) => {
      // `skipped` may equal `checkCount`, which is no check's index, and then every check holds a
      // served line. Other lines have no units, so their amounts come to zero.
      const units = held.map((count, check) => (status === 'served' && check !== skipped ? count : 0));
      const tax_type = inclusive ? 'inclusive' : 'exclusive';
      // In minor units, after the discount and before rounding. Without a discount, 1200 at 20%
      // has 200 of tax inside it when inclusive, and 240 on top when exclusive.
      const unitTax = (price * kept * rate) / (inclusive ? 100 + rate : 100);
      const tax = Math.round(unitTax * total(units)) / 100;
      const subtotal = (price * total(units)) / 100;
      return {
        ...{ id, status, quantity: total(units), subtotal, total: subtotal + (inclusive ? 0 : tax), tax_type },
        tax_amount: tax,
        tax_breakdown: [{ title: 'VAT', amount: tax }],
        tax_snapshot: itemised ? snapshot([tax], { taxBehavior: tax_type }) : null,
        ...{ units, unitTax, unitCost: price * kept + (inclusive ? 0 : unitTax), added: inclusive ? 0 : tax },
      };
    });
    // Cancelled lines have no record on the bill but are still passed in as lines, so the records
    // must find their owners despite the gaps.
    const billed = lines.filter(({ status }) => status !== 'cancelled');
    const subtotal = sumOf(billed, (line) => line.subtotal);
    const discount_amount = Math.round(subtotal * percentOff) / 100;
    const source: BillAmounts = {
      ...NOTHING,
      subtotal,
      discount_amount,
      tax_amount: sumOf(billed, (line) => line.tax_amount),
      total: subtotal - discount_amount + sumOf(billed, (line) => line.added),
      tax_snapshot: JSON.stringify(billed.flatMap((line) => line.tax_snapshot ?? [])),
      tax_breakdown: JSON.stringify(billed.map((line) => line.tax_breakdown)),
    };
    const holdings = (id: number) => lines[id]?.units ?? [];

    allocateBill(source, { checkCount, lines, orderLines: lines, holdings, factor: 100 }).forEach((check, index) => {
      const own = lines.filter(({ units }) => units[index]);
      const worth = (part: 'unitCost' | 'unitTax') => sumOf(own, (line) => line[part] * (line.units[index] ?? 0));
      // Each line's tax may be an odd unit off, and so may the discount.
      const expectNear = (minor: number, exact: number) =>
        expect(Math.abs(minor - exact)).toBeLessThan(own.length + 1.5);
      // A check with 3 lines must be less than 4.5 units off. The breakdown is tested beside the
      // tax amount, so the two cannot drift apart unseen.
      expectNear(check.total * 100, worth('unitCost'));
      expectNear(check.tax_amount * 100, worth('unitTax'));
      expectNear(taxBreakdownMinorTotal(check.tax_breakdown, 100), worth('unitTax'));
    });
  });
  fc.assert(isFair, { seed: 20260310, numRuns: 500 });
});

// The discount of 10 on 20 halves each line's 1.01 to 0.505, so where the odd unit lands shows how
// the tax was found.
describe('the tax of a line on a half-price order', () => {
  const own = { ...snapshot(['1.01']), taxRounding: { scope: 'document', method: 'half_up' } };
  const lines = [7, 8].map((id) => ({ ...LINE, id, tax_amount: 1.01, tax_snapshot: JSON.stringify(own) }));
  const saved = (first: string, second: string) => [
    snapshot(['0.51'], { lineId: first }),
    snapshot(['0.50'], { lineId: second }),
  ];

  it.each([
    ['saved under its id', saved('line-0001:8', 'line-0002:7'), [0.5, 0.51]],
    ['saved in its position', saved('line-0001:tea', 'line-0002:cake'), [0.51, 0.5]],
    ['rounded with the others when none is saved', [], [0.51, 0.5]],
    ['scaled alone when the saved ones fit no line', [snapshot(['1.01'])], [0.51, 0.51]],
  ])('is the one %s', (_, records, taxes) => {
    const order = { subtotal: 20, discount_amount: 10, tax_snapshot: JSON.stringify(records) };
    const projected = projectOrderItems(order, lines, { units: new Map(), siblings: new Map() }, 100);
    expect(projected.map(({ tax_amount }) => tax_amount)).toEqual(taxes);
  });
});
