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
import type { RasterGroup } from '../raster/line-groups.ts';
import { type BilingualLabel, mapLabel } from '../text/bilingual-labels.ts';
import { displayCellWidth } from '../text/display-cells.ts';
import { bold, centered } from '../text/tokens.ts';
import { barOf, isRasterBound, ruleOf, unstyled } from './fitting.ts';
import { formatCurrency, type MoneyFormat, moneyFormat } from './money-text.ts';
import { labelContext, normalizePrintLanguage } from './print-context.ts';
import { present, type Section, sheetOf } from './sheet.ts';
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
  pushZRows,
  withZPrefix,
  withZSuffix,
  type ZContext,
  zLabelRows,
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
  /** What to draw where the printer lacks a character. */
  rasterGroups: RasterGroup[];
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

  const sections: Section[] = [];
  pushHead(sections, z, report);
  pushSales(sections, z, report);
  pushCashCheck(sections, z.cashCheck, report);
  if (z.staffPay) pushStaffPay(sections, z.staffPay, report);
  if (z.dayProfit) pushDayProfit(sections, z.dayProfit, report);
  pushSignOff(sections, z, report);
  sections.push(centered(`Z#${z.header.zNumber.text} - ${nativeZText(data.businessDate, report)}`));
  const { lines, rasterGroups } = sheetOf(sections);
  return { sections: lines, rasterGroups, columns, language };
}

/** Money that will be encoded always has an ASCII prefix, so that no row has to be drawn for its currency sign alone. */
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

function pushHead(sections: Section[], { header, period }: ZReportDocument, context: ZContext): void {
  const { title, zNumber, reprintMarker } = header;
  const numbered = (text: string, marker: string | undefined) =>
    `${text} #${zNumber.text}${marker ? ` (${marker})` : ''}`;
  const heading = {
    primary: numbered(title.primary, reprintMarker?.primary),
    secondary: title.secondary && numbered(title.secondary, reprintMarker?.secondary),
  };
  for (const { text } of present(header.businessName, header.businessAddress, header.taxRegistrationNumber)) {
    pushZRows(sections, zLaidOutLabel(literalZLabel(text), context), centered);
  }
  sections.push('');
  pushZRows(sections, zLaidOutLabel(heading, context), (line) => centered(bold(line)));
  sections.push('', barOf(context));
  for (const { label, value } of period) pushZReportLabelValue(sections, label, value.text, context);
  sections.push(barOf(context), '');
}

function pushList<Row>(
  sections: Section[],
  { heading, none, rows }: ZSection<Row>,
  context: ZContext,
  entryOf: (row: Row) => [label: BilingualLabel, value: string],
): void {
  pushZReportHeading(sections, heading, context);
  if (rows.length === 0) pushZReportEmpty(sections, none, context);
  for (const [label, value] of rows.map(entryOf)) pushZReportRow(sections, label, value, context);
  sections.push('');
}

/** "Cash x12". */
function countedLabel({ label, countLabel, count }: ZSalesRow): BilingualLabel {
  const times = filled(countLabel, { count });
  const secondary = label.secondary && times.secondary && `${label.secondary} ${times.secondary}`;
  return { primary: `${label.primary} ${times.primary}`, secondary };
}

function pushSales(sections: Section[], z: ZReportDocument, report: Report): void {
  const { payments, refunds, tax, staff, items, stock } = z;
  const { money, amount } = report;
  pushList(sections, payments, report, (row) => [countedLabel(row), amount(row.totalCents)]);
  if (refunds.count !== 0 || refunds.totalCents !== 0) {
    pushZReportHeading(sections, refunds.heading, report);
    pushZReportLabelValue(sections, refunds.countLabel, String(refunds.count), report);
    pushZReportLabelValue(sections, refunds.totalLabel, amount(refunds.totalCents), report, true);
    sections.push('');
  }
  if (tax.rows.length > 0) pushList(sections, tax, report, (row) => [row.label, money(row.amount)]);
  pushList(sections, staff, report, (row) => [countedLabel(row), amount(row.totalCents)]);
  pushList(sections, items, report, (row) => [
    withZSuffix(row.label, ` x${quantityText(row.quantity)}`),
    amount(row.totalCents),
  ]);
  if (stock.rows.length > 0) pushList(sections, stock, report, (row) => [row.label, quantityText(row.quantity)]);
}

function pushCashCheck(sections: Section[], check: ZCashCheck, report: Report): void {
  const { expected, counted, verdict, hint } = check;
  const { amount } = report;
  sections.push(barOf(report));
  pushZReportHeading(sections, check.heading, report);
  for (const { label, sign, cents } of check.lines) {
    pushZReportLabelValue(sections, withZPrefix(label, sign && `${sign} `), amount(cents), report);
  }
  sections.push(ruleOf(report));
  pushZReportTotal(sections, withZPrefix(expected.label, '= '), amount(expected.cents), report);
  pushZReportTotal(sections, counted.label, amount(counted.cents), report, unstyled);
  sections.push(barOf(report));
  const variance = verdict.cents === 0 ? '' : `  ${amount(verdict.cents).trim()}`;
  pushZReportOutcome(sections, withZSuffix(verdict.label, variance), report);
  if (hint) pushZRows(sections, zLaidOutLabel(hint, report));
  sections.push(ruleOf(report), '');
}

function pushStaffPay(sections: Section[], pay: ZStaffPay, report: Report): void {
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
  pushZReportHeading(sections, pay.heading, report);
  pushZReportLabelValue(sections, literalZLabel(pay.name.text), '', report);
  pushZReportLabelValue(sections, pay.hours.label, hours, report);
  for (const { label, cents } of parts) pushZReportLabelValue(sections, label, amount(cents), report);
  pushZReportTotal(sections, total.label, amount(total.cents), report);
  sections.push(ruleOf(report), '');
}

function pushDayProfit(sections: Section[], profit: ZDayProfit, report: Report): void {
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
  pushZReportHeading(sections, profit.heading, report);
  pushZReportLabelValue(sections, cashTotal.label, amount(cashTotal.cents), report);
  for (const { label, cents } of deductions) {
    pushZReportLabelValue(sections, label, (cents > 0 ? '-' : '') + amount(cents).trim(), report);
  }
  sections.push(ruleOf(report));
  pushZReportOutcome(sections, withZSuffix(netProfit.label, `  ${amount(netProfit.cents).trim()}`), report);
  for (const note of notes) pushZRows(sections, zLaidOutLabel(note, report));
  sections.push(ruleOf(report), '');
}

/** The line to sign on stands beside its label. An image of the label takes the whole width. */
function pushSignature(sections: Section[], label: BilingualLabel, context: ZContext): void {
  const rows = zLaidOutLabel(label, context);
  const [first = '', ...more] = rows.flatMap(({ lines }) => lines);
  const room = context.columns - displayCellWidth(first) - 1;
  if (more.length === 0 && room >= MIN_SIGNATURE_CELLS && !isRasterBound(first, context.capabilities)) {
    sections.push(`${first} ${'_'.repeat(room)}`);
  } else {
    pushZRows(sections, rows);
    sections.push('_'.repeat(context.columns));
  }
}

function pushSignOff(sections: Section[], { operator, footer }: ZReportDocument, context: ZContext): void {
  if (operator.name) pushZReportTextValue(sections, operator.label, operator.name.text, context);
  pushSignature(sections, operator.signatureLabel, context);
  sections.push('');
  pushZRows(sections, zLabelRows(footer, context), centered);
}
