/** The printed close of a day or a shift, which the cashier reads while counting the drawer. */
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/currencies.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { type Minor, toMajor } from '../../rules/money.ts';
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
import { GENERIC_THERMAL_CAPABILITIES, type ThermalCapabilities } from '../escpos/capabilities.ts';
import type { PrintLanguage } from '../labels/catalogue.ts';
import { fillPlaceholders, type PlaceholderValues } from '../labels/placeholders.ts';
import { type BilingualLabel, bilingualLabelLines, mapLabel, selectBilingualFit } from '../text/bilingual-labels.ts';
import { displayCellWidth } from '../text/display-cells.ts';
import { centered } from '../text/tokens.ts';
import { barOf, ruleOf } from './fitting.ts';
import { formatCurrency, type MoneyFormat, moneyFormat } from './money-text.ts';
import type { StoredRecord } from './order-records.ts';
import { labelContext, normalizePrintLanguage } from './print-context.ts';
import { present, sheetOf } from './sheet.ts';
import { financial, withZPrefix, withZSuffix, ZLines } from './z-lines.ts';
import { type ZReportStore, zReportData } from './z-report-data.ts';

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

interface Report {
  lines: ZLines;
  money: MoneyFormat;
  amount: (cents: Minor) => string;
}

/** Such as "сом", which is written after the amount. */
const CYRILLIC_SYMBOL = /^\p{Script=Cyrillic}+\.?$/u;
const MIN_SIGNATURE_CELLS = 8;

export function layOutZReport(
  snapshot: StoredRecord,
  store: ZReportStore,
  requestedLanguage?: string,
  { columns = 48, capabilities }: ZReportPrinter = {},
): ZReportSections {
  const stored = fieldsOf(snapshot);
  const language = normalizePrintLanguage(requestedLanguage || stored.__language);
  const data = zReportData(stored, store);
  const z = buildZReportDocument(data, labelContext(language, stored.__additionalLanguage));
  const lines = new ZLines(columns, capabilities ?? GENERIC_THERMAL_CAPABILITIES);
  const money = zMoneyFormat(store, capabilities !== undefined);
  const factor = getCurrencyMinorUnitFactor(store.regional.currency);
  const report: Report = { lines, money, amount: (cents) => money(toMajor(cents, factor)) };
  const sheet = sheetOf([
    ...headLines(z, lines),
    ...salesLines(z, report),
    ...cashCheckLines(z.cashCheck, report),
    ...(z.staffPay ? staffPayLines(z.staffPay, report) : []),
    ...(z.dayProfit ? dayProfitLines(z.dayProfit, report) : []),
    ...closingLines(z, lines),
    centered(`Z#${z.header.zNumber.text} - ${lines.native(data.businessDate)}`),
  ]);
  return { sections: sheet.lines, columns, language };
}

/** Money that will be encoded always has an ASCII prefix: no image could stand in for a sign that the printer lacks. */
function zMoneyFormat({ regional, trimDecimals }: ZReportStore, forEncoding: boolean): MoneyFormat {
  const { locale, currency, currencySymbol } = regional;
  if (forEncoding || !CYRILLIC_SYMBOL.test(currencySymbol))
    return moneyFormat({ locale, currency, currencySymbol, trimDecimals });
  return (amount) =>
    `${formatCurrency(amount, '', locale, trimDecimals, getCurrencyFractionDigits(currency))} ${currencySymbol}`;
}

const filled = (label: BilingualLabel, values: PlaceholderValues) =>
  mapLabel(label, (text) => fillPlaceholders(text, values));
const quantityText = (quantity: number) => String(Number(quantity.toFixed(3)));

function headLines({ header, period }: ZReportDocument, lines: ZLines): string[] {
  const { title, zNumber, reprintMarker } = header;
  const numbered = (text: string, marker: string | undefined) =>
    `${text} #${zNumber.text}${marker ? ` (${marker})` : ''}`;
  const heading = {
    primary: numbered(title.primary, reprintMarker?.primary),
    secondary: title.secondary && numbered(title.secondary, reprintMarker?.secondary),
  };
  const storeFacts = present(header.businessName, header.businessAddress, header.taxRegistrationNumber);
  return [
    ...storeFacts.flatMap(({ text }) => lines.text({ primary: text })).map(centered),
    '',
    ...lines.heading(heading).map(centered),
    '',
    barOf(lines),
    ...period.flatMap(({ label, value }) => lines.labelValue(label, value.text)),
    barOf(lines),
    '',
  ];
}

function salesLines(z: ZReportDocument, { lines, money, amount }: Report): string[] {
  const always = <Row>({ heading, none, rows }: ZSection<Row>, layOut: (row: Row) => string[]) => [
    ...lines.heading(heading),
    ...(rows.length > 0 ? rows.flatMap(layOut) : lines.indented(none)),
    '',
  ];
  const unlessEmpty: typeof always = (section, layOut) => (section.rows.length > 0 ? always(section, layOut) : []);
  const salesRow = ({ label, countLabel, count, totalCents }: ZSalesRow) => {
    const times = filled(countLabel, { count });
    const secondary = label.secondary && times.secondary && `${label.secondary} ${times.secondary}`;
    return lines.row({ primary: `${label.primary} ${times.primary}`, secondary }, amount(totalCents));
  };
  const { refunds } = z;
  const refundLines = [
    ...lines.heading(refunds.heading),
    ...lines.labelValue(refunds.countLabel, String(refunds.count)),
    ...lines.labelValue(refunds.totalLabel, amount(refunds.totalCents)).map(financial),
    '',
  ];
  return [
    ...always(z.payments, salesRow),
    ...(refunds.count !== 0 || refunds.totalCents !== 0 ? refundLines : []),
    ...unlessEmpty(z.tax, (tax) => lines.row(tax.label, money(tax.amount))),
    ...always(z.staff, salesRow),
    ...always(z.items, (item) =>
      lines.row(withZSuffix(item.label, ` x${quantityText(item.quantity)}`), amount(item.totalCents)),
    ),
    ...unlessEmpty(z.stock, (stock) => lines.row(stock.label, quantityText(stock.quantity))),
  ];
}

function cashCheckLines(check: ZCashCheck, { lines, amount }: Report): string[] {
  const { expected, counted, verdict, hint } = check;
  return [
    barOf(lines),
    ...lines.heading(check.heading),
    ...check.lines.flatMap(({ label, sign, cents }) =>
      lines.labelValue(withZPrefix(label, sign && `${sign} `), amount(cents)),
    ),
    ruleOf(lines),
    ...lines.total(withZPrefix(expected.label, '= '), amount(expected.cents)),
    ...lines.total(counted.label, amount(counted.cents), (line) => line),
    barOf(lines),
    ...lines.outcome(withZSuffix(verdict.label, verdict.cents === 0 ? '' : `  ${amount(verdict.cents).trim()}`)),
    ...(hint ? lines.text(hint) : []),
    ruleOf(lines),
    '',
  ];
}

function staffPayLines(pay: ZStaffPay, { lines, amount }: Report): string[] {
  const { shift, hourly, sales, bonus, total } = pay;
  const minutes = Math.max(0, Math.round(pay.hours.minutes));
  const hours = `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
  const parts = present<{ label: BilingualLabel; cents: Minor }>(
    shift,
    hourly && { ...hourly, label: withZSuffix(hourly.label, ` (${hours} × ${amount(hourly.rateCents).trim()})`) },
    sales && { ...sales, label: withZSuffix(sales.label, ` (${sales.bps / 100}%)`) },
    bonus,
  );
  return [
    ...lines.heading(pay.heading),
    ...lines.labelValue({ primary: pay.name.text }, ''),
    ...lines.labelValue(pay.hours.label, hours),
    ...parts.flatMap(({ label, cents }) => lines.labelValue(label, amount(cents))),
    ...lines.total(total.label, amount(total.cents)),
    ruleOf(lines),
    '',
  ];
}

function dayProfitLines(profit: ZDayProfit, { lines, amount }: Report): string[] {
  const { cashTotal, netProfit, costPartial, salaryExpensesSkipped: salary } = profit;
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
  return [
    ...lines.heading(profit.heading),
    ...lines.labelValue(cashTotal.label, amount(cashTotal.cents)),
    ...deductions.flatMap(({ label, cents }) => lines.labelValue(label, (cents > 0 ? '-' : '') + amount(cents).trim())),
    ruleOf(lines),
    ...lines.outcome(withZSuffix(netProfit.label, `  ${amount(netProfit.cents).trim()}`)),
    ...notes.flatMap((note) => lines.text(note)),
    ruleOf(lines),
    '',
  ];
}

function signatureLines(label: BilingualLabel, lines: ZLines): string[] {
  const [first = '', ...more] = lines.text(label);
  const room = lines.columns - displayCellWidth(first) - 1;
  if (more.length === 0 && room >= MIN_SIGNATURE_CELLS) return [`${first} ${'_'.repeat(room)}`];
  return [first, ...more, '_'.repeat(lines.columns)];
}

function closingLines({ operator, footer }: ZReportDocument, lines: ZLines): string[] {
  const sent = mapLabel(footer, (text) => lines.native(text));
  return [
    ...(operator.name ? lines.text(withZSuffix(operator.label, ` ${operator.name.text}`)) : []),
    ...signatureLines(operator.signatureLabel, lines),
    '',
    ...bilingualLabelLines(sent, selectBilingualFit(sent, lines.columns)).map(centered),
  ];
}
