/** The receipt of a country tax pack's template: its title, rows and labels are what that country's rules fix. */
import { receiptChargeLines } from '../../rules/charges/breakdown.ts';
import { errorMessage } from '../../rules/errors.ts';
import { type Fields, fieldsOf, isList, parseJson } from '../../rules/fields.ts';
import { getCountryByCode } from '../../rules/regional/countries.ts';
import type { TaxComponent } from '../../rules/tax/components.ts';
import { projectCashTender } from '../documents/payments.ts';
import { figure } from '../documents/wording.ts';
import { printLabel } from '../labels/catalogue.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import type { RasterLineLayout } from '../raster/messages.ts';
import {
  declaredTemplateChargeRows,
  fitTemplateLabel,
  resolveTemplateLabel,
  type TemplateLabelId,
} from '../templates/pack-labels.ts';
import { wrapToDisplayCells } from '../text/display-cells.ts';
import { bold, centered, doubleHeight, doubleWidth, safePrinterText } from '../text/tokens.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { billTaxComponents, parsePaymentDetails } from './bill-print-data.ts';
import {
  barOf,
  normalizeText,
  pushCenteredWrapped,
  pushWrapped,
  ruleOf,
  truncate,
  truncateShapedLine,
  unstyled,
} from './fitting.ts';
import {
  addonLabel,
  addonRows,
  assertFinancialValueFitsColumns,
  financialRows,
  itemGrid,
  rateToken,
} from './money-rows.ts';
import { moneyFormat } from './money-text.ts';
import { parseAddons, receiptItems, recordsOf, type StoredRecord, textOf } from './order-records.ts';
import { packText, pluginDetailLines } from './pack-columns.ts';
import { selectTemplateRenderProfile } from './pack-profiles.ts';
import { type PackReceipt, pluginHeaderRow, pluginItemLayout, pluginItemRows, pluginSummaryRow } from './pack-rows.ts';
import { buildBillPrintContext } from './print-context.ts';
import { summaryLayout, VALUE_CELLS } from './receipt-rows.ts';
import { type EncodingOptions, type Group, present, type Section, type Sheet, sheetOf } from './sheet.ts';
import { dateText, type TimeOptions, timeText } from './time-text.ts';
import { appendPoweredByFooter, formatTableLabel, resolvePaymentMethodLabel } from './wording.ts';

/**
 * A stored template. Both JSON columns are still text here and are parsed in `pluginReceiptLines`.
 */
export interface PackTemplateRow {
  template_id: string;
  renderer_json: string;
  template_payload_json: string;
}

export interface PackReceiptOptions extends EncodingOptions {
  language?: string;
  isReprint?: boolean;
  /** Called with the parser's message when the bill's payments cannot be read. The receipt prints without them. */
  onUnreadablePayments?: (message: string) => void;
}

export interface PackReceiptLines extends Sheet {
  /** The width of the profile that was used, which may be narrower than the paper. */
  columns: number;
}

/**
 * All that the section builders below read, put together once per receipt. Its `columns` are those
 * of the chosen profile, not of the paper.
 */
interface Job extends PackReceipt, TimeOptions, Omit<PackReceiptOptions, 'language'> {
  payload: Fields;
  order: Fields;
  bill: Fields;
  business: Fields;
  /**
   * Components with an amount of zero have already been removed.
   */
  taxes: TaxComponent[];
  /**
   * Decides between the two titles and, if the template asks for it, whether the tax registration
   * number prints.
   */
  hasTax: boolean;
}

/**
 * The bill column that holds the amount of each standard charge a template can declare.
 */
const CHARGE_ROW_COLUMNS = {
  serviceCharge: 'service_charge',
  deliveryCharge: 'delivery_charge',
  packagingCharge: 'packaging_charge',
};

/** The ids under which the charge engine may itemise the same charge. Any other row goes by its own name. */
const TEMPLATE_ROW_TO_CHARGE_ID: Readonly<Record<string, string>> = {
  serviceCharge: 'service_charge',
  packagingCharge: 'packaging_charge',
};

/**
 * Checks the template, picks the profile for the paper, gathers the bill's data into a `Job` and
 * has the lines built from it. Profile selection may add to the caller's `warnings`.
 */
export function pluginReceiptLines(
  template: PackTemplateRow,
  records: Record<'order' | 'bill' | 'business', StoredRecord>,
  options: PackReceiptOptions,
  warnings: PrintWarning[],
): PackReceiptLines {
  const renderer = fieldsOf(parseJson(template.renderer_json));
  const payload = fieldsOf(parseJson(template.template_payload_json));
  // Id, version and format must all match, because the builders below understand this one payload
  // shape. Anything else stops here, before a line is laid out.
  if (
    renderer.id !== 'harbrin-thermal-receipt-template' ||
    renderer.version !== 1 ||
    payload.format !== 'escpos-line-template-v1'
  ) {
    throw new Error(`Unsupported receipt plugin renderer for template ${template.template_id}`);
  }
  const { useUnicode, capabilities, language = 'en' } = options;
  const profile = selectTemplateRenderProfile(payload, options.columns, capabilities?.textSize ?? 'normal', warnings);
  // Takes the profile's width, so that the context agrees with the lines that will be built.
  const context = buildBillPrintContext({ columns: profile.columns, business: records.business });
  const order = fieldsOf(records.order);
  const bill = fieldsOf(records.bill);
  // A zero component would otherwise print a row of its own and turn the title into that of a tax
  // invoice.
  const taxes = billTaxComponents(bill, recordsOf(order.items)).filter(({ amount }) => amount !== 0);
  // `profile` has to be spread after `options`: both carry `columns`, and the profile's must win.
  const sheet = escposLineTemplateV1Lines({
    ...options,
    ...profile,
    language,
    locale: context.locale,
    timezone: context.timezone,
    money: moneyFormat({ ...context, useUnicode, capabilities }),
    payload,
    order,
    bill,
    business: fieldsOf(records.business),
    taxes,
    hasTax: figure(bill.tax_amount) !== 0 || taxes.length > 0,
  });
  return { ...sheet, columns: profile.columns };
}

/**
 * Sets the order of the sections from title to footer. Lines of plain text and groups of money
 * rows are mixed in one list, which `sheetOf` turns into the sheet.
 */
function escposLineTemplateV1Lines(job: Job): Sheet {
  const bar = barOf(job);
  const dash = ruleOf(job);
  // Kept to the label width so that the value fits beside it.
  const grandTotal = templateLabel(job, 'total', rowLabelWidth(job), fieldsOf(job.payload.totals).grandTotalLabel);
  const sheet = sheetOf([
    ...headLines(job),
    ...orderLines(job),
    dash,
    { groupId: 'pack-item-header-', rows: [pluginHeaderRow(job)] },
    dash,
    ...itemSections(job),
    dash,
    ...subtotalRuns(job),
    ...taxRuns(job),
    ...chargeRuns(job),
    bar,
    amountRun(job, grandTotal, job.money(job.bill.total), bold),
    ...(job.bill.payment_details ? [dash, ...paymentRuns(job)] : []),
    bar,
    ...footLines(job),
  ]);
  // Adding the line index makes each group's id unique, so that every group prints or fails separately.
  for (const group of sheet.rasterGroups) group.groupId += group.lineIndex;
  return sheet;
}

/**
 * With a layout, all the lines form one row, whose source is the layout's column texts joined by
 * blanks. Without one, each line is a row and its own source. The group id is a prefix, completed
 * in `escposLineTemplateV1Lines`.
 */
function moneyRun(lines: string[], layout: RasterLineLayout | undefined): Group {
  const rows = layout
    ? [{ lines, source: layout.columns.map(({ text }) => text).join(' '), layout }]
    : lines.map((line) => ({ lines: [line], source: line }));
  // A row without lines has nothing to print, so it gets no place in the group.
  const printedRows = rows.filter((row) => row.lines.length > 0);
  return { groupId: 'pack-financial-', financial: 'rows', rows: printedRows.map((row) => ({ ...row, money: true })) };
}

/**
 * One label with its amount. The style is applied to the finished text lines, after they have been
 * fitted, while the layout receives the bare label and value.
 */
function amountRun({ columns, capabilities }: Job, label: string, value: string, style = unstyled): Group {
  return moneyRun(financialRows(label, value, columns, capabilities).map(style), summaryLayout(label, value));
}

/**
 * The minimum of 8 keeps a label readable when the value cells would take nearly the whole line.
 */
const rowLabelWidth = ({ columns }: Job) => Math.max(8, columns - VALUE_CELLS);
/**
 * For text that must be cleaned and then limited to characters the printer has.
 */
const plain = (job: Job, text: string) => normalizeText(safePrinterText(text), job.capabilities);
/**
 * "Label: value", cleaned but not yet normalised. An absent value leaves the part after the colon
 * empty.
 */
const fact = (job: Job, id: PrintConceptId, value: unknown) =>
  safePrinterText(`${printLabel(job.language, id)}: ${textOf(value)}`);

/** The template's own text for this place, else its override of the label, else the catalogue's. */
function templateLabel(job: Job, id: TemplateLabelId, width: number, ownText?: unknown): string {
  // Each candidate is cleaned before it is judged, so a text of which cleaning leaves nothing
  // gives way to the next one.
  const text =
    packText(ownText || '', job) || packText(resolveTemplateLabel(job.payload.labels, id, job.language), job);
  return fitTemplateLabel(text, width);
}

/** A business fact that is set and not switched off. */
function shown({ business }: Job, field: string): string | null {
  // A switch that is absent counts as on; just an explicit false hides the fact. Empty text gives
  // null, so callers can test the result directly.
  return (business[`show_${field}`] !== false && textOf(business[field])) || null;
}

function headLines(job: Job): string[] {
  const header = fieldsOf(job.payload.header);
  // The tax decides which title the receipt carries, and each title has its own text in the
  // template's header and its own label id.
  const title = job.hasTax
    ? templateLabel(job, 'taxInvoice', job.columns, header.taxTitleWhenTaxPresent)
    : templateLabel(job, 'invoice', job.columns, header.titleWhenTaxAbsent);
  // Capitals come before the cut to one line further down, because changing case can change a
  // text's length.
  const name = header.businessNameTransform === 'uppercase' ? shown(job, 'name')?.toUpperCase() : shown(job, 'name');
  const reprint = plain(job, printLabel(job.language, 'receipt.reprint'));
  return present(
    job.isReprint && centered(bold(doubleHeight(doubleWidth(`** ${reprint} **`)))),
    name && `{STORE_NAME}${centered(bold(truncateShapedLine(safePrinterText(name), job)))}`,
    barOf(job),
    centered(title),
    barOf(job),
  );
}

function orderLines(job: Job): string[] {
  const { order, language } = job;
  const createdAt = textOf(order.created_at);
  // False or an empty string when there is no table to name, and either way the row is left out.
  const table = job.business.show_table_number !== false && textOf(fieldsOf(order.table).name);
  // Trimmed so that an address of blanks prints neither the customer heading nor an address.
  const address = textOf(order.delivery_address).trim();
  const customer = shown(job, 'customer_name');
  const phone = shown(job, 'customer_phone');
  // The order number stands in for a bill without a number. Customer details are headed as such
  // just when there is a delivery address.
  const lines = present(
    plain(job, `${printLabel(language, 'print.invoiceNumber')} ${textOf(job.bill.bill_number || order.order_number)}`),
    plain(job, fact(job, 'receipt.date', dateText(createdAt, job))),
    plain(job, fact(job, 'print.time', timeText(createdAt, job))),
    table ? truncateShapedLine(safePrinterText(formatTableLabel(table, language)), job) : null,
    address !== '' && plain(job, printLabel(language, 'print.customerDetails')),
    customer && truncateShapedLine(fact(job, 'pos.customer', customer), job),
    phone && plain(job, fact(job, 'print.numberShort', phone)),
  );
  // The address may take several lines, so it is appended after the single-line facts instead of
  // being cut like the table and customer names.
  if (address) pushWrapped(lines, fact(job, 'print.deliverySlip.address', address), job);
  return lines;
}

/**
 * Each item prints as its table row, then its add-ons, then its note, with the last two subject to
 * the pack's detail lines.
 */
function itemSections(job: Job): Section[] {
  const details = pluginDetailLines(job.layout);
  // Add-on names are cleaned here, before the grid is made, so that the grid and the printed rows
  // work from the same text.
  const items = receiptItems(job.order).map((item) => ({
    item,
    amount: figure(item.total),
    addons: parseAddons(item.addons).map((addon) => ({ ...addon, name: safePrinterText(addon.name) })),
  }));
  // Made from all the items at once, so that the add-on rows of different items share one grid.
  const grid = itemGrid(items, job);
  // Normalising comes before wrapping because a replacement can be wider than the original: "E£"
  // may become "EGP".
  const wrap = (text: string) => wrapToDisplayCells(plain(job, text), job.columns);
  // An add-on with a price becomes a money row showing the price of one. A free add-on is wrapped
  // as ordinary text, without a zero amount.
  return items.flatMap(({ item, addons }) => [
    moneyRun(pluginItemRows(item, job), pluginItemLayout(item, job)),
    ...(details.includes('addons') ? addons : []).flatMap((addon): Section[] =>
      addon.price
        ? [moneyRun(addonRows(addon, grid), summaryLayout(addonLabel(addon), job.money(addon.price)))]
        : wrap(addonLabel(addon)),
    ),
    ...(details.includes('specialInstructions') && item.special_instructions
      ? wrap(fact(job, 'print.note', item.special_instructions))
      : []),
  ]);
}

/**
 * The sign goes in front of the whole money text, including the currency prefix and any blanks it
 * begins with.
 */
function labelledRun(job: Job, id: TemplateLabelId, amount: unknown, sign = ''): Group {
  return amountRun(job, templateLabel(job, id, rowLabelWidth(job)), sign + job.money(amount));
}

function subtotalRuns(job: Job): Group[] {
  // Both rows are on unless the template says false, so a payload without `totals` prints them.
  const { showSubtotal, showDiscount } = fieldsOf(job.payload.totals);
  const discount = figure(job.bill.discount_amount);
  // The subtotal prints even at zero. A discount is stored as a positive figure and needs to be
  // above zero; the minus is added for print.
  return present(
    showSubtotal !== false && labelledRun(job, 'subtotal', job.bill.subtotal),
    showDiscount !== false && discount > 0 && labelledRun(job, 'discount', discount, '-'),
  );
}

function taxRuns(job: Job): Group[] {
  // With the breakdown switched off, or no components to show, a single row carries the bill's
  // whole tax, and a bill without tax gets no row.
  if (job.business.show_tax_breakdown === false || job.taxes.length === 0) {
    return present(figure(job.bill.tax_amount) !== 0 && labelledRun(job, 'tax', job.bill.tax_amount));
  }
  return job.taxes.map(({ title, rate, amount }) => {
    const token = rateToken(rate);
    assertFinancialValueFitsColumns(token, job.columns, 'tax rate');
    // A component without a rate token prints its title alone, with no trailing blank.
    const label = plain(job, token ? `${title} ${token}` : title);
    // The text row and the layout get the same label and amount, so both ways of printing show the
    // same figures.
    return moneyRun(pluginSummaryRow(label, job.money(amount), job), summaryLayout(label, job.money(amount)));
  });
}

/** A standard charge prints only when the template declares its row; the total includes it either way. */
function chargeRuns(job: Job): Group[] {
  // Charges listed one by one on the bill. They print under their own names and need no
  // declaration in the template.
  const itemised = receiptChargeLines(job.bill.charges_breakdown);
  const declared = declaredTemplateChargeRows(fieldsOf(job.payload.totals).chargeRows).flatMap((row) => {
    const chargeId = TEMPLATE_ROW_TO_CHARGE_ID[row] ?? row;
    const amount = figure(job.bill[CHARGE_ROW_COLUMNS[row]]);
    // Prevents a charge from printing twice. If the bill has a `service_charge` of 50 and the
    // breakdown lists that id too, the declared row is dropped and the itemised one prints.
    return amount === 0 || itemised.some(({ id }) => id === chargeId) ? [] : labelledRun(job, row, amount);
  });
  // Rows declared by the template come before the itemised charges.
  return [...declared, ...itemised.map(({ name, amount }) => amountRun(job, safePrinterText(name), job.money(amount)))];
}

function storedPayments({ bill, onUnreadablePayments }: Job): unknown[] {
  try {
    // The column may arrive as JSON text or already parsed. `JSON.parse` is used directly because
    // its exception carries the message that is reported below.
    const details: unknown =
      typeof bill.payment_details === 'string' ? JSON.parse(bill.payment_details) : bill.payment_details;
    // Readable data that is not a list counts as no payments and is not reported.
    return isList(details) ? details : [];
  } catch (error) {
    // Reported and then passed over, because the rest of the receipt does not depend on the
    // payments.
    onUnreadablePayments?.(errorMessage(error));
    return [];
  }
}

function paymentRuns(job: Job): Group[] {
  const { language, columns, capabilities } = job;
  // The label is cut to leave room for the value, so a long method name cannot push the amount
  // away.
  const run = (label: string, amount: number) =>
    amountRun(job, truncate(safePrinterText(label), columns - VALUE_CELLS, capabilities), job.money(amount));
  // Entries without a method are skipped, since they would print an amount with no label.
  return parsePaymentDetails(storedPayments(job))
    .filter(({ method }) => method)
    .flatMap((payment) => {
      // With 100 tendered and 20 in change, the payment prints three rows: method, cash received
      // and change. Without change it prints two, and without a tender just the method.
      const tender = projectCashTender(payment);
      return present(
        run(resolvePaymentMethodLabel(payment.method, language), payment.amount),
        tender && run(printLabel(language, 'receipt.cashReceived'), tender.tendered),
        tender && tender.change > 0 && run(printLabel(language, 'pos.changeReturned'), tender.change),
      );
    });
}

function taxRegistrationFact(job: Job): string | null {
  const { payload, business } = job;
  // Lets the template require the number on receipts with tax even when the business has not
  // switched it on.
  const followsTax = fieldsOf(payload.totals).showTaxRegistrationNumber === 'when_tax_present_or_enabled';
  // Unlike the switches read by `shown`, `show_tax_id` must be explicitly true. Without a number
  // nothing prints, whatever the switches say.
  if (!business.taxRegistrationNumber || !(business.show_tax_id === true || (followsTax && job.hasTax))) return null;
  // The pack's own label comes first, then the name the country uses, then a general one.
  const label =
    packText(fieldsOf(payload.fields).taxRegistrationNumberLabel || '', job) ||
    getCountryByCode(textOf(business.country))?.taxIdLabel ||
    'Tax ID';
  return safePrinterText(`${label}: ${textOf(business.taxRegistrationNumber)}`);
}

function footLines(job: Job): string[] {
  const footer = fieldsOf(job.payload.footer);
  const address = shown(job, 'address');
  const phone = shown(job, 'phone');
  // Gathered first and wrapped afterwards, so an absent fact leaves no blank line.
  const facts = present(
    address && fact(job, 'print.address', address),
    phone && fact(job, 'print.phoneLong', phone),
    taxRegistrationFact(job),
  );
  // False or empty when the template refuses the business's note or there is none; the thanks line
  // then takes its place.
  const note = footer.useConfiguredFooterNote !== false && textOf(job.business.footer_note);
  const lines: string[] = [];
  for (const text of facts) pushWrapped(lines, text, job);
  // The note is wrapped and so may run over several lines, while the thanks text is fitted to one.
  if (note) pushCenteredWrapped(lines, safePrinterText(note), job);
  else lines.push(centered(templateLabel(job, 'footerThanks', job.columns, footer.defaultMessage)));
  if (footer.includePoweredByQuarrin !== false) appendPoweredByFooter(lines, job.columns);
  return lines;
}
