/*
 * Checks how a stored close becomes a Z report document. Each case changes a few figures of one
 * balanced close and reads back the part of the document that they affect: the rows, the drawer
 * trace, the verdict on the count, the staff pay or the day profit. Labels are compared as text or
 * by concept id.
 */
import { describe, expect, it } from 'vitest';
import { contextOf } from './samples.test-support.ts';
import { buildZReportDocument } from './z-report.ts';
import type { ZReportData } from './z-report-data.ts';

/** A float of 100.00 and cash sales of 300.00, counted right. */
function report(changes: Partial<ZReportData> = {}, context = contextOf('en')) {
  // The drawer balances because 10000 of float and 30000 in the "cash" row make the expected
  // 40000. The "Cash" row of 700 gets the translated label but stays out of the drawer's cash
  // sales.
  const data: ZReportData = {
    zNumber: 12,
    businessDate: '2026-03-10',
    periodStart: '08:00',
    periodEnd: '20:00',
    openingFloatCents: 10000,
    payInCents: 0,
    payOutCents: 0,
    safeDropCents: 0,
    paymentMethods: [
      { method: 'cash', count: '12', total: 30000 },
      { method: 'Cash', count: 'many', totalCents: 700 },
      { method: 'UPI', count: 1, totalCents: 900 },
    ],
    refundCount: 0,
    refundedCents: 0,
    taxComponents: [{ label: 'VAT', amount: 12.5 }],
    staffSales: [{ userId: 'u1', orders: 3, revenue: 4500 }],
    expectedCashCents: 40000,
    countedCashCents: 40000,
    varianceCents: 0,
    closedByName: '',
    businessName: 'Corner Café',
    businessAddress: '',
    taxRegistrationNumber: '',
    isReprint: false,
    ...changes,
  };
  return buildZReportDocument(data, context);
}

describe('Z report', () => {
  it('carries the stored figures, reading what is no number as 0', () => {
    // With Arabic first, the English text moves to `secondary`, which shows that both languages
    // reach the labels.
    const z = report({}, contextOf('ar', 'en'));
    expect(z).toMatchObject({
      header: { zNumber: { text: '12', direction: 'ltr' }, reprintMarker: null, businessAddress: null },
      payments: { rows: [{ count: 12, totalCents: 30000 }, { count: 0, label: { secondary: 'Cash' } }, {}] },
      tax: { rows: [{ label: { primary: 'VAT' }, amount: 12.5 }] },
      staff: { rows: [{ method: 'u1', count: 3, totalCents: 4500 }] },
      items: { none: { primary: 'ar:(none)', secondary: '(none)' }, rows: [] },
      staffPay: null,
      dayProfit: null,
      operator: { name: null },
    });
    // The strict comparison also fails on a `conceptId` or `secondary` that is present but
    // undefined, so a method without a concept must give a bare literal label.
    expect(z.payments.rows[2]?.label).toStrictEqual({ primary: 'UPI' });
  });

  // Cash refunds are what the other lines leave over: 10000 + 30000 - 5000 - 30000 = 5000 in the
  // second case, and 10000 + 30000 + 2000 - 20000 - 21500 = 500 in the last. The third case gives
  // -5000, and no refund line.
  it.each<[Partial<ZReportData>, string[]]>([
    [{}, []],
    [{ payOutCents: 5000, expectedCashCents: 30000 }, ['Pay out -5000', 'Cash refunds -5000']],
    [{ payOutCents: 5000 }, ['Pay out -5000']],
    [
      { payInCents: 2000, safeDropCents: 20000, expectedCashCents: 21500 },
      ['Pay in +2000', 'Cash refunds -500', 'Safe drop -20000'],
    ],
  ])('traces the drawer with %j', (changes, further) => {
    const lines = report(changes).cashCheck.lines.map(({ label, sign, cents }) => `${label.primary} ${sign}${cents}`);
    expect(lines).toEqual(['In the drawer at opening 10000', 'Cash sales +30000', ...further]);
  });

  // The last two cases differ by a safe drop of 1, which is enough to rule out the hint that only
  // the float was counted.
  it.each<[Partial<ZReportData>, string, number, string | undefined]>([
    [{}, 'DRAWER BALANCES', 0, undefined],
    [{ countedCashCents: 41500, varianceCents: 1500 }, 'OVER', 1500, 'hintOver'],
    [{ countedCashCents: 39000, varianceCents: -1000 }, 'SHORT', 1000, 'hintShort'],
    [{ countedCashCents: 10000, varianceCents: -30000 }, 'SHORT', 30000, 'hintFloatOnly'],
    [{ countedCashCents: 10000, varianceCents: -30000, safeDropCents: 1 }, 'SHORT', 30000, 'hintShort'],
  ])('judges the count %j', (changes, primary, cents, hint) => {
    const { cashCheck } = report(changes);
    expect(cashCheck.verdict).toMatchObject({ label: { primary }, cents });
    expect(cashCheck.hint?.conceptId?.replace('print.zReport.', '')).toBe(hint);
  });

  it('hides unused pay rates only from someone on a day rate', () => {
    // Every rate is 0 here, so the day rate alone decides whether the hourly and sales rows
    // appear.
    const rates = { hourlyRateCents: 0, hourlyPayCents: 0, salesBps: 0, salesPayCents: 0, checkBonusCents: 0 };
    const pay = (shiftPayCents: number) =>
      report({ staffPay: { name: 'Cal', paidMinutes: 480, shiftPayCents, totalCents: 5000, ...rates } }).staffPay;
    expect(pay(5000)).toMatchObject({ shift: { cents: 5000 }, hourly: null, sales: null, bonus: null });
    expect(pay(0)).toMatchObject({ shift: null, hourly: { rateCents: 0 }, sales: { bps: 0 } });
  });

  it('keeps the signs of the day profit and notes only what applies', () => {
    // Distinct costs make a swapped field visible, and they agree with the stored result: 9 - 1 -
    // 2 - 3 - 4 - 5 = -6.
    const costs = { taxCents: 1, bonusCents: 2, ingredientCostCents: 3, expensesCents: 4, payrollCents: 5 };
    const notes = { unknownCostQuantity: 2, salaryExpensesCents: 0, adjustedAfterClose: true };
    expect(
      report({ dayProfit: { cashTotalCents: 9, netProfitCents: -6, ...costs, ...notes } }).dayProfit,
    ).toMatchObject({
      ingredientCost: { cents: 3 },
      netProfit: { cents: -6 },
      costPartial: { count: 2 },
      salaryExpensesSkipped: null,
      payrollUnavailable: null,
      adjustedAfterClose: { conceptId: 'print.zReport.adjustedAfterClose' },
    });
  });
});
