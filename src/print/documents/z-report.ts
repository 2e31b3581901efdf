/*
 * Turns the stored figures of a close into a labelled Z report document, with money left as
 * unformatted numbers. buildZReportDocument makes one wording for the print run and hands it to a
 * helper for each larger section, so all labels share the same languages. Figures pass through
 * `figure`, which makes unreadable ones 0. The payment rows are built first because they serve
 * twice: as the payments section and as the source of cash sales in the drawer check. Only that
 * check derives amounts, namely cash sales and cash refunds; the variance and net profit are taken
 * as stored.
 */
import { sumOf } from '../../rules/lists.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import type { LabelContext } from './values.ts';
import { documentHead, figure, literalLabel, type Wording, wordingOf } from './wording.ts';
import type {
  ZDayProfitData,
  ZPaymentMethodData,
  ZReportData,
  ZStaffPayData,
  ZStaffSalesData,
} from './z-report-data.ts';
import type {
  ZAmount,
  ZCashCheck,
  ZCashLine,
  ZDayProfit,
  ZReportDocument,
  ZSalesRow,
  ZSection,
  ZStaffPay,
} from './z-report-document.ts';

/**
 * Adds amounts in minor units and row sections to the common wording. `positiveAmount` gives null
 * for zero, negative and unreadable figures, which is how optional rows disappear.
 */
interface ZWording extends Wording {
  amount(id: PrintConceptId, cents: unknown): ZAmount;
  positiveAmount(id: PrintConceptId, cents: unknown): ZAmount | null;
  section<Row>(heading: PrintConceptId, rows: readonly Row[]): ZSection<Row>;
}

/**
 * Spreading the common wording works because its functions close over their languages and
 * direction and do not use `this`.
 */
function zWordingOf(context: LabelContext): ZWording {
  const words = wordingOf(context);
  const amount = (id: PrintConceptId, cents: unknown) => ({ label: words.label(id), cents: figure(cents) });
  return {
    ...words,
    amount,
    positiveAmount: (id, cents) => (figure(cents) > 0 ? amount(id, cents) : null),
    section: (heading, rows) => ({ heading: words.label(heading), none: words.label('print.zReport.none'), rows }),
  };
}

/** The stored figures of a close are final: no total is worked out again here. */
export function buildZReportDocument(data: ZReportData, context: LabelContext): ZReportDocument {
  const words = zWordingOf(context);
  const paymentRows = data.paymentMethods.map((row) => paymentRow(row, words));
  const staffRows = data.staffSales.map((row) => staffRow(row, words));
  // Tax amounts stay in major units, unlike the other money here. An empty title is kept, since
  // only null or undefined falls through to the label.
  const taxRows = data.taxComponents.map((row) => ({
    label: literalLabel(row.title ?? row.label ?? ''),
    amount: figure(row.amount),
  }));
  // A close without this list gives no rows, and the section then carries its "none" label for the
  // layout to print.
  const itemRows = (data.itemsSold ?? []).map((row) => ({ ...productRow(row), totalCents: figure(row.totalCents) }));
  return {
    ...documentHead(context),
    header: header(data, words),
    period: [
      { label: words.label('print.zReport.businessDate'), value: words.text(data.businessDate) },
      { label: words.label('print.zReport.periodStart'), value: words.text(data.periodStart) },
      { label: words.label('print.zReport.periodEnd'), value: words.text(data.periodEnd) },
    ],
    openingFloat: words.amount('print.zReport.openingFloat', data.openingFloatCents),
    cashMovements: {
      heading: words.label('print.zReport.cashMovements'),
      payIn: words.amount('print.zReport.payIn', data.payInCents),
      payOut: words.amount('print.zReport.payOut', data.payOutCents),
      safeDrop: words.amount('print.zReport.safeDrop', data.safeDropCents),
    },
    payments: words.section('print.zReport.payments', paymentRows),
    refunds: {
      heading: words.label('print.zReport.refunds'),
      countLabel: words.label('print.zReport.count'),
      count: figure(data.refundCount),
      totalLabel: words.label('print.zReport.amount'),
      totalCents: figure(data.refundedCents),
    },
    tax: words.section('print.zReport.tax', taxRows),
    staff: words.section('print.zReport.staff', staffRows),
    items: words.section('print.zReport.itemsSold', itemRows),
    stock: words.section('print.zReport.stockLeft', (data.stockLeft ?? []).map(productRow)),
    staffPay: data.staffPay ? staffPay(data.staffPay, words) : null,
    cash: {
      expected: words.amount('print.zReport.expectedCash', data.expectedCashCents),
      counted: words.amount('print.zReport.countedCash', data.countedCashCents),
      variance: words.amount('print.zReport.variance', data.varianceCents),
    },
    cashCheck: cashCheck(data, paymentRows, words),
    dayProfit: data.dayProfit ? dayProfit(data.dayProfit, words) : null,
    operator: {
      label: words.label('print.zReport.closedBy'),
      name: words.optionalText(data.closedByName),
      signatureLabel: words.label('print.zReport.operatorSignature'),
    },
    footer: words.label('print.zReport.footer'),
  };
}

/**
 * An unreadable report number prints as "0", while empty business details become null so that a
 * layout can leave them out.
 */
function header(data: ZReportData, words: Wording): ZReportDocument['header'] {
  return {
    title: words.label('print.zReport.title'),
    zNumber: words.text(String(figure(data.zNumber))),
    reprintMarker: data.isReprint ? words.label('receipt.reprint') : null,
    businessName: words.optionalText(data.businessName),
    businessAddress: words.optionalText(data.businessAddress),
    taxRegistrationNumber: words.optionalText(data.taxRegistrationNumber),
  };
}

/**
 * `total` is read only when `totalCents` is null or undefined. A stored 0 in `totalCents`
 * therefore wins, and so does unreadable text, which counts as 0.
 */
function paymentRow(row: ZPaymentMethodData, words: Wording): ZSalesRow {
  return {
    method: row.method,
    label: words.methodLabel(row.method),
    countLabel: words.label('print.zReport.paymentCount'),
    count: figure(row.count),
    totalCents: figure(row.totalCents ?? row.total),
  };
}

function staffRow(row: ZStaffSalesData, words: Wording): ZSalesRow {
  // Falls back to the user id when the name is null or undefined, so a row with only userId "u1"
  // prints "u1". An empty name stays empty.
  const name = row.name ?? row.userId ?? '';
  return {
    method: name,
    label: literalLabel(name),
    countLabel: words.label('print.zReport.paymentCount'),
    count: figure(row.orderCount ?? row.orders),
    totalCents: figure(row.revenueCents ?? row.revenue),
  };
}

function productRow(row: { readonly name: string; readonly quantity: unknown }) {
  return { label: literalLabel(row.name), quantity: figure(row.quantity) };
}

/** For someone on a day rate, the hourly row and the sales row are left out when their rate is 0. */
function staffPay(pay: ZStaffPayData, words: ZWording): ZStaffPay {
  // Null without a positive day rate. The hourly and sales rows then both stay, even at a rate of
  // 0, so the slip still shows how the pay came about.
  const shift = words.positiveAmount('print.zReport.payShift', pay.shiftPayCents);
  const rateCents = figure(pay.hourlyRateCents);
  const bps = figure(pay.salesBps);
  return {
    heading: words.label('print.zReport.staffPay'),
    name: words.text(pay.name),
    hours: { label: words.label('print.zReport.payHours'), minutes: figure(pay.paidMinutes) },
    shift,
    hourly:
      shift && rateCents === 0 ? null : { ...words.amount('print.zReport.payHourly', pay.hourlyPayCents), rateCents },
    sales: shift && bps === 0 ? null : { ...words.amount('print.zReport.paySales', pay.salesPayCents), bps },
    bonus: words.positiveAmount('print.zReport.payBonus', pay.checkBonusCents),
    total: words.amount('print.zReport.payTotal', pay.totalCents),
  };
}

function cashCheck(data: ZReportData, payments: readonly ZSalesRow[], words: ZWording): ZCashCheck {
  const variance = figure(data.varianceCents);
  // The sign of the stored variance moves into the label, and the amount is printed without it:
  // -1000 becomes "short" with 1000. No hint is given when the variance is 0.
  const verdict =
    variance < 0 ? 'print.zReport.cashShort' : variance > 0 ? 'print.zReport.cashOver' : 'print.zReport.cashExact';
  return {
    heading: words.label('print.zReport.cashCheck'),
    lines: cashLines(data, payments, words),
    expected: words.amount('print.zReport.expectedCash', data.expectedCashCents),
    counted: words.amount('print.zReport.countedCash', data.countedCashCents),
    verdict: words.amount(verdict, Math.abs(variance)),
    hint: variance === 0 ? null : words.label(likelyCause(data)),
  };
}

/**
 * Traces the drawer from the opening float to the expected cash. With a float of 10000, sales of
 * 30000, 2000 paid in, 20000 dropped in the safe and 21500 expected, 500 is left over and prints
 * as cash refunds.
 */
function cashLines(data: ZReportData, payments: readonly ZSalesRow[], words: ZWording): ZCashLine[] {
  const float = figure(data.openingFloatCents);
  // Compares the stored method, not the label, which changes with the language. The match is
  // exact: rows "cash" 30000 and "Cash" 700 give 30000.
  const sales = sumOf(payments, (row) => (row.method === 'cash' ? row.totalCents : 0));
  const payIn = figure(data.payInCents);
  const payOut = figure(data.payOutCents);
  const safeDrop = figure(data.safeDropCents);
  // The close stores no figure for cash given back to guests. It is the amount that the other lines do not explain.
  const givenBack = float + sales + payIn - payOut - safeDrop - figure(data.expectedCashCents);

  // `cents` keeps its own sign and the printed sign stands beside it, so a pay out of 5000 is "-"
  // with 5000, not -5000.
  const line = (id: PrintConceptId, sign: ZCashLine['sign'], cents: number) => ({ ...words.amount(id, cents), sign });
  const movements = [
    line('print.zReport.payIn', '+', payIn),
    line('print.zReport.payOut', '-', payOut),
    line('print.zReport.cashRefunds', '-', givenBack),
    line('print.zReport.safeDrop', '-', safeDrop),
  ];
  // The float and the cash sales are listed even at 0, as the start of the trace. Other movements
  // appear only above 0, which also drops a negative remainder for cash refunds.
  return [
    line('print.zReport.openingFloat', '', float),
    line('print.zReport.cashSales', '+', sales),
    ...movements.filter(({ cents }) => cents > 0),
  ];
}

/** The hint that names the most likely reason why the drawer is over or short. */
function likelyCause(data: ZReportData): PrintConceptId {
  // cashCheck asks for a cause only when the variance is not 0, so past this line the drawer is
  // short.
  if (figure(data.varianceCents) > 0) return 'print.zReport.hintOver';
  const float = figure(data.openingFloatCents);
  // A count equal to the float suggests that the takings were left out, as with 10000 counted, a
  // float of 10000 and 40000 expected. A safe drop rules this out, and so does an expected amount
  // no higher than the float.
  const onlyFloatCounted =
    figure(data.countedCashCents) === float &&
    figure(data.safeDropCents) === 0 &&
    figure(data.expectedCashCents) > float;
  return onlyFloatCounted ? 'print.zReport.hintFloatOnly' : 'print.zReport.hintShort';
}

/**
 * Amounts keep their stored signs, so a loss stays negative. The notes are null unless their count
 * or amount is above 0 or their flag is set.
 */
function dayProfit(profit: ZDayProfitData, words: ZWording): ZDayProfit {
  const count = figure(profit.unknownCostQuantity);
  return {
    heading: words.label('print.zReport.dayProfit'),
    cashTotal: words.amount('print.zReport.cashTotal', profit.cashTotalCents),
    tax: words.amount('print.zReport.taxCollected', profit.taxCents),
    bonus: words.amount('print.zReport.bonusPaid', profit.bonusCents),
    ingredientCost: words.amount('print.zReport.ingredientCost', profit.ingredientCostCents),
    expenses: words.amount('print.zReport.expenses', profit.expensesCents),
    payroll: words.amount('print.zReport.payroll', profit.payrollCents),
    netProfit: words.amount('print.zReport.netProfit', profit.netProfitCents),
    costPartial: count > 0 ? { label: words.label('print.zReport.costPartial'), count } : null,
    salaryExpensesSkipped: words.positiveAmount('print.zReport.salaryExpensesSkipped', profit.salaryExpensesCents),
    payrollUnavailable: profit.payrollUnavailable ? words.label('print.zReport.payrollUnavailable') : null,
    adjustedAfterClose: profit.adjustedAfterClose ? words.label('print.zReport.adjustedAfterClose') : null,
  };
}
