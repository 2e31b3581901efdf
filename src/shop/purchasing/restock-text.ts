/*
 * Turns a finished restock report into a plain-text shopping list. A formatter, built once per
 * text, binds wording to the requested language and numbers, money and dates to the store's
 * regional settings, and is then handed down to the helpers that print. The text is assembled from
 * the top: header, supplier groups, category sections, item lines, then the grand total. Supplier
 * and grand totals come ready from the report, while section totals are added up here because the
 * report has none.
 */
import { printLabel } from '../../print/labels/catalogue.ts';
import type { PrintConceptId } from '../../print/labels/concepts.ts';
import { ownValue } from '../../rules/fields.ts';
import { groupBy, sumOf } from '../../rules/lists.ts';
import { type Minor, toMajor } from '../../rules/money.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { formatDateForTenant, formatMoney, formatNumberForTenant } from '../../rules/regional/formats.ts';
import { nameCollator } from '../../rules/regional/formatters.ts';
import { exactAmount, type RestockLine } from '../../rules/stock/restock.ts';
import { getRegionalSnapshot } from '../settings/regional.ts';
import type { RestockGroup, RestockReport } from './restock.ts';

/**
 * A unit code that is not a key here has no translation and is printed as it stands.
 */
const UNIT_LABELS: Readonly<Record<string, PrintConceptId>> = {
  each: 'print.restock.unitEach',
  g: 'print.restock.unitG',
  kg: 'print.restock.unitKg',
  ml: 'print.restock.unitMl',
  l: 'print.restock.unitL',
};

type Formatter = ReturnType<typeof restockTextFormatter>;

/** The wording of stock notices. Labels follow `language`; numbers, money and dates always follow the store. */
export function restockTextFormatter(language: string, currency?: string) {
  const { country, locale, timezone, preferences, currency: storeCurrency } = getRegionalSnapshot();
  // The report passes its own currency, so its amounts keep the currency they were reported in;
  // other callers may leave it out and get the store's.
  const code = currency ?? storeCurrency;

  const label = (id: PrintConceptId) => printLabel(language, id);
  const qty = (value: number) => formatNumberForTenant(value, country, preferences);
  // The factor belongs to the same currency as the printed code: with a factor of 100, 1250 minor
  // units are formatted as 12.5.
  const money = (cents: Minor) =>
    formatMoney(toMajor(cents, getCurrencyMinorUnitFactor(code)), code, locale, preferences);
  const dateTime = (instant: Date) =>
    formatDateForTenant(instant, country, timezone, preferences, { dateStyle: 'short', timeStyle: 'short' });
  // Null means that no total is known, which differs from a total of 0: that is printed as money.
  const price = ({ line_total_cents: total }: RestockLine) =>
    total === null ? label('print.restock.noPrice') : money(total);

  function unit(unitCode: string): string {
    const id = ownValue(UNIT_LABELS, unitCode);
    return id ? label(id) : unitCode;
  }

  function buy(line: RestockLine): string {
    const unitLabel = unit(line.unit);
    // A label of nothing but spaces counts as no label.
    const packLabel = line.pack_label?.trim() ?? '';
    // A pack of one unit with no name of its own is just the unit, so it is counted in units. A
    // pack of 1 labelled "Bottle" still prints as a pack.
    const packIsUnit = line.pack_size === 1 && (!packLabel || packLabel === unitLabel);
    if (line.pack_size === null || packIsUnit) return `${qty(line.buy_quantity)} ${unitLabel}`;
    // Twelve units in packs of 6 labelled "Crate" give "2 × Crate (6 …)" with the unit after the
    // 6, while the label "Crate of 6" gives only "2 × Crate of 6".
    const packs = `${qty(line.packs_to_buy)} × ${packLabel || label('print.restock.packFallback')}`;
    // A label with a digit in it already includes the size.
    return /\p{Nd}/u.test(packLabel) ? packs : `${packs} (${qty(line.pack_size)} ${unitLabel})`;
  }

  return { label, qty, unit, money, dateTime, buy, price };
}

/** The report as a shopping list in plain text. */
export function renderRestockText(report: RestockReport, language: string): string {
  const format = restockTextFormatter(language, report.currency);
  const { label } = format;
  const head = [
    label('print.restock.title'),
    `${label('print.restock.generatedAt')}: ${format.dateTime(new Date(report.generated_at))}`,
  ];
  // Without items there are no totals either, only the header and a message.
  if (report.item_count === 0) return [...head, '', label('print.restock.empty')].join('\n');
  return [
    ...head,
    ...report.groups.flatMap((group) => groupLines(group, language, format)),
    '',
    `${label('print.grandTotal')}: ${starred(format.money(report.grand_total_cents), report.has_unpriced)}`,
    ...(report.has_unpriced ? [`* ${label('print.restock.unpricedNote')}`] : []),
  ].join('\n');
}

function groupLines(group: RestockGroup, language: string, format: Formatter): string[] {
  const { label } = format;
  const { supplier } = group;
  // Dropping an empty phone number keeps the separator from dangling after the name.
  const heading = supplier
    ? [supplier.name, supplier.phone].filter(Boolean).join(' · ')
    : label('print.restock.noSupplier');
  const sections = sectionsOf(group.items, language);
  // If no item has a category, the headings are left out, as a lone "other" heading would say
  // nothing.
  const categorised = sections.some((section) => section.category !== null);

  const lines = ['', `=== ${heading} ===`];
  for (const { category, items } of sections) {
    if (categorised) lines.push('', `[${category ?? label('print.restock.otherCategory')}]`);
    lines.push(...items.map((item) => itemLine(item, format)));
    // A single section would only repeat the supplier total.
    if (sections.length > 1) lines.push(`${label('print.restock.categoryTotal')}: ${sectionTotal(items, format)}`);
  }
  const total = starred(format.money(group.subtotal_cents), group.has_unpriced);
  return [...lines, '', `${label('print.restock.supplierTotal')}: ${total}`];
}

/** Grouped by category, ignoring case. Each takes its name from its most urgent item; the uncategorised come last. */
function sectionsOf(lines: RestockLine[], language: string): { category: string | null; items: RestockLine[] }[] {
  const collator = nameCollator(language);
  return [...groupBy(lines, (line) => line.category?.toLocaleLowerCase(language)).values()]
    .map((items) => ({ category: items[0]?.category ?? null, items }))
    .sort(({ category: a }, { category: b }) => (a && b ? collator.compare(a, b) : Number(!a) - Number(!b)));
}

function itemLine(line: RestockLine, { label, buy, price, qty, unit }: Formatter): string {
  // Negative stock can add its warning to either status.
  const status =
    line.stock_status === 'out'
      ? label('print.restock.outOfStock')
      : `${label('print.restock.remaining')} ${qty(line.stock)} ${unit(line.unit)}`;
  const warning = line.negative_stock ? ` ⚠ ${label('print.restock.checkCount')}` : '';
  return `☐ ${line.name} — ${buy(line)} — ${price(line)} · ${status}${warning}`;
}

function sectionTotal(items: RestockLine[], { label, money }: Formatter): string {
  const unpriced = items.filter((item) => item.missing_price).length;
  // With no price at all, a sum of 0 would read as free. If one of three items is unpriced and the
  // others cost 500 and 250, the result is 750 with an asterisk.
  if (unpriced === items.length) return label('print.restock.noPrice');
  const total = sumOf(items, (item) => item.line_total_cents ?? 0);
  return starred(money(exactAmount(total, 'Section total')), unpriced > 0);
}

/**
 * The asterisk points to the note at the end of the report, which appears whenever any group has
 * an unpriced item.
 */
function starred(total: string, hasUnpriced: boolean): string {
  return hasUnpriced ? `${total} *` : total;
}
