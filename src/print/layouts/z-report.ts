/** The printed close of a day or a shift, which the cashier reads while counting the drawer. */

import { type Minor, toMajor } from '../../rules/money.ts';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { buildZReportDocument } from '../documents/z-report.ts';
import type {
  ZAmount,
  ZCashCheck,
  ZDayProfit,
  ZReportDocument,
  ZSalesRow,
  ZSection,
  ZStaffPay,
} from '../documents/z-report-document.ts';
import type { ThermalCapabilities } from '../escpos/capabilities.ts';
import type { PrintLanguage } from '../labels/catalogue.ts';
import { fillPlaceholders, type PlaceholderValues } from '../labels/placeholders.ts';
import { type BilingualLabel, bilingualLabelLines, mapLabel, selectBilingualFit } from '../text/bilingual-labels.ts';
import { displayCellWidth } from '../text/display-cells.ts';
import { bold, centered } from '../text/tokens.ts';
import { barOf, ruleOf, unstyled } from './fitting.ts';
import { formatCurrency, type MoneyFormat, moneyFormat } from './money-text.ts';
import { labelContext, normalizePrintLanguage } from './print-context.ts';
import { present, sheetOf } from './sheet.ts';
import {
  literalZLabel,
  nativeZText,
  pushZReportEmpty,
  pushZReportHeading,
  pushZReportLabelValue,
  pushZReportOutcome,
  pushZReportRow,
  pushZReportTextValue,
  pushZReportTotal,
  withZPrefix,
  withZSuffix,
  type ZContext,
  zLaidOutLabel,
  zLayoutContext,
} from './z-lines.ts';
import { type ZReportStore, zReportData } from './z-report-data.ts';
import type { ZReportSnapshot } from './z-snapshot.ts';

/** Without capabilities the lines are for a till that prints them itself. */
export interface ZReportPrinter {
  columns?: number;
  capabilities?: ThermalCapabilities;
}

export interface ZReportSections {
  sections: string[];
  columns: number;
  language: PrintLanguage;
}

interface Report extends ZContext {
  money: MoneyFormat;
  amount: (cents: Minor) => string;
}

/** Such as "сом", which is written after the amount. */
const CYRILLIC_SYMBOL = /^\p{Script=Cyrillic}+\.?$/u;
const MIN_SIGNATURE_CELLS = 8;

export function layOutZReport(
  snapshot: ZReportSnapshot,
  store: ZReportStore,
  requestedLanguage?: string,
  { columns = 48, capabilities }: ZReportPrinter = {},
): ZReportSections {
  const language = normalizePrintLanguage(requestedLanguage || snapshot.__language);
  const data = zReportData(snapshot, store, capabilities);
  const z = buildZReportDocument(data, labelContext(language, snapshot.__additionalLanguage));
  const money = zMoneyFormat(store, capabilities !== undefined);
  const factor = getCurrencyMinorUnitFactor(store.regional.currency);
  const amount = (cents: Minor) => money(toMajor(cents, factor));
  const report: Report = { ...zLayoutContext(columns, capabilities), money, amount };

  const lines: string[] = [];
  pushHead(lines, z, report);
  pushSales(lines, z, report);
  pushCashCheck(lines, z.cashCheck, report);
  if (z.staffPay) pushStaffPay(lines, z.staffPay, report);
  if (z.dayProfit) pushDayProfit(lines, z.dayProfit, report);
  pushSignOff(lines, z, report);
  lines.push(centered(`Z#${z.header.zNumber.text} - ${nativeZText(data.businessDate, report)}`));
  return { sections: sheetOf(lines).lines, columns, language };
}

/** Money that will be encoded always has an ASCII prefix: a Z report cannot draw a sign that the printer lacks. */
function zMoneyFormat({ regional, trimDecimals }: ZReportStore, forEncoding: boolean): MoneyFormat {
  const { locale, currency, currencySymbol } = regional;
  if (forEncoding || !CYRILLIC_SYMBOL.test(currencySymbol))
    return moneyFormat({ locale, currency, currencySymbol, trimDecimals });
  return (amount) =>
    `${formatCurrency(amount, '', locale, trimDecimals, getCurrencyFractionDigits(currency))} ${currencySymbol}`;
}

const filled = (label: BilingualLabel, values: PlaceholderValues) =>
  mapLabel(label, (text) => fillPlaceholders(text, values));
const quantityText = (quantity: number) => String(roundToPlaces(quantity, 3));

function pushHead(lines: string[], { header, period }: ZReportDocument, context: ZContext): void {
  const { title, zNumber, reprintMarker } = header;
  const numbered = (text: string, marker: string | undefined) =>
    `${text} #${zNumber.text}${marker ? ` (${marker})` : ''}`;
  const heading = {
    primary: numbered(title.primary, reprintMarker?.primary),
    secondary: title.secondary && numbered(title.secondary, reprintMarker?.secondary),
  };
  for (const { text } of present(header.businessName, header.businessAddress, header.taxRegistrationNumber)) {
    lines.push(...zLaidOutLabel(literalZLabel(text), context).map(centered));
  }
  lines.push('', ...zLaidOutLabel(heading, context, 'Z report title').map(bold).map(centered), '', barOf(context));
  for (const { label, value } of period) pushZReportLabelValue(lines, label, value.text, context);
  lines.push(barOf(context), '');
}

function pushList<Row>(
  lines: string[],
  { heading, none, rows }: ZSection<Row>,
  context: ZContext,
  entryOf: (row: Row) => [label: BilingualLabel, value: string],
): void {
  pushZReportHeading(lines, heading, context);
  if (rows.length === 0) pushZReportEmpty(lines, none, context);
  for (const [label, value] of rows.map(entryOf)) pushZReportRow(lines, label, value, context);
  lines.push('');
}

/** "Cash x12". */
function countedLabel({ label, countLabel, count }: ZSalesRow): BilingualLabel {
  const times = filled(countLabel, { count });
  const secondary = label.secondary && times.secondary && `${label.secondary} ${times.secondary}`;
  return { primary: `${label.primary} ${times.primary}`, secondary };
}

function pushSales(lines: string[], z: ZReportDocument, report: Report): void {
  const { payments, refunds, tax, staff, items, stock } = z;
  const { money, amount } = report;
  pushList(lines, payments, report, (row) => [countedLabel(row), amount(row.totalCents)]);
  if (refunds.count !== 0 || refunds.totalCents !== 0) {
    pushZReportHeading(lines, refunds.heading, report);
    pushZReportLabelValue(lines, refunds.countLabel, String(refunds.count), report);
    pushZReportLabelValue(lines, refunds.totalLabel, amount(refunds.totalCents), report, true);
    lines.push('');
  }
  if (tax.rows.length > 0) pushList(lines, tax, report, (row) => [row.label, money(row.amount)]);
  pushList(lines, staff, report, (row) => [countedLabel(row), amount(row.totalCents)]);
  pushList(lines, items, report, (row) => [
    withZSuffix(row.label, ` x${quantityText(row.quantity)}`),
    amount(row.totalCents),
  ]);
  if (stock.rows.length > 0) pushList(lines, stock, report, (row) => [row.label, quantityText(row.quantity)]);
}

function pushCashCheck(lines: string[], check: ZCashCheck, report: Report): void {
  const { expected, counted, verdict, hint } = check;
  const { amount } = report;
  lines.push(barOf(report));
  pushZReportHeading(lines, check.heading, report);
  for (const { label, sign, cents } of check.lines) {
    pushZReportLabelValue(lines, withZPrefix(label, sign && `${sign} `), amount(cents), report);
  }
  lines.push(ruleOf(report));
  pushZReportTotal(lines, withZPrefix(expected.label, '= '), amount(expected.cents), report);
  pushZReportTotal(lines, counted.label, amount(counted.cents), report, unstyled);
  lines.push(barOf(report));
  const variance = verdict.cents === 0 ? '' : `  ${amount(verdict.cents).trim()}`;
  pushZReportOutcome(lines, withZSuffix(verdict.label, variance), report);
  if (hint) lines.push(...zLaidOutLabel(hint, report));
  lines.push(ruleOf(report), '');
}

function pushStaffPay(lines: string[], pay: ZStaffPay, report: Report): void {
  const { shift, hourly, sales, bonus, total } = pay;
  const { amount } = report;
  const minutes = Math.max(0, Math.round(pay.hours.minutes));
  const hours = `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
  const parts = present<{ label: BilingualLabel; cents: Minor }>(
    shift,
    hourly && { ...hourly, label: withZSuffix(hourly.label, ` (${hours} × ${amount(hourly.rateCents).trim()})`) },
    sales && { ...sales, label: withZSuffix(sales.label, ` (${sales.bps / 100}%)`) },
    bonus,
  );
  pushZReportHeading(lines, pay.heading, report);
  pushZReportLabelValue(lines, literalZLabel(pay.name.text), '', report);
  pushZReportLabelValue(lines, pay.hours.label, hours, report);
  for (const { label, cents } of parts) pushZReportLabelValue(lines, label, amount(cents), report);
  pushZReportTotal(lines, total.label, amount(total.cents), report);
  lines.push(ruleOf(report), '');
}

function pushDayProfit(lines: string[], profit: ZDayProfit, report: Report): void {
  const { cashTotal, netProfit, costPartial, salaryExpensesSkipped: salary } = profit;
  const { amount } = report;
  const unlessZero = (row: ZAmount) => row.cents !== 0 && row;
  const deductions = present(
    unlessZero(profit.tax),
    unlessZero(profit.bonus),
    profit.ingredientCost,
    profit.expenses,
    unlessZero(profit.payroll),
  );
  const notes = present<BilingualLabel>(
    costPartial && filled(costPartial.label, { count: costPartial.count }),
    salary && filled(salary.label, { amount: amount(salary.cents).trim() }),
    profit.payrollUnavailable,
    profit.adjustedAfterClose,
  );
  pushZReportHeading(lines, profit.heading, report);
  pushZReportLabelValue(lines, cashTotal.label, amount(cashTotal.cents), report);
  for (const { label, cents } of deductions) {
    pushZReportLabelValue(lines, label, (cents > 0 ? '-' : '') + amount(cents).trim(), report);
  }
  lines.push(ruleOf(report));
  pushZReportOutcome(lines, withZSuffix(netProfit.label, `  ${amount(netProfit.cents).trim()}`), report);
  lines.push(...notes.flatMap((note) => zLaidOutLabel(note, report)), ruleOf(report), '');
}

function signatureLines(label: BilingualLabel, context: ZContext): string[] {
  const [first = '', ...more] = zLaidOutLabel(label, context);
  const room = context.columns - displayCellWidth(first) - 1;
  if (more.length === 0 && room >= MIN_SIGNATURE_CELLS) return [`${first} ${'_'.repeat(room)}`];
  return [first, ...more, '_'.repeat(context.columns)];
}

function pushSignOff(lines: string[], { operator, footer }: ZReportDocument, context: ZContext): void {
  if (operator.name) pushZReportTextValue(lines, operator.label, operator.name.text, context);
  lines.push(...signatureLines(operator.signatureLabel, context), '');
  const sent = mapLabel(footer, (text) => nativeZText(text, context));
  lines.push(...bilingualLabelLines(sent, selectBilingualFit(sent, context.columns)).map(centered));
}
