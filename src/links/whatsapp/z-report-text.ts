/** A closure's Z summary as one message. Parts that do not fit are dropped in a fixed order; drawer figures stay. */
import type { CashClosureRow } from '../../db/rows/cash.ts';
import { printLabel } from '../../print/labels/catalogue.ts';
import type { PrintConceptId } from '../../print/labels/concepts.ts';
import { localizeWhatsAppPaymentMethod } from '../../print/labels/message-methods.ts';
import { fillPlaceholders } from '../../print/labels/placeholders.ts';
import { tenantLanguage } from '../../printers/languages.ts';
import { fieldsOf, isList, parseJson, toNumber, toText } from '../../rules/fields.ts';
import { type Minor, toMajor } from '../../rules/money.ts';
import { MAX_BODY_CHARS, stripLinkSchemes, truncateUtf16Safe } from '../../rules/whatsapp/message-text.ts';
import { closerName } from '../../shop/closing/closure-store.ts';
import { dayProfitForClosure } from '../../shop/reports/closure-profit.ts';
import type { DayProfit } from '../../shop/reports/day-profit.ts';
import { storePresentation } from '../../shop/reports/presentation.ts';
import { getTenantMinorUnitFactor } from '../../shop/settings/regional.ts';

/**
 * A smaller `maxChars` is raised to this, so asking for 100 still allows 256.
 */
const MIN_LIMIT = 256;
const WARNING = '⚠\uFE0F';
const INFORMATION = 'ℹ\uFE0F';
const MORE_BULLET = '• ...';
const UNCUT = Number.POSITIVE_INFINITY;

/** The maximum lengths of the notes, the store's name and a payment method, for each attempt to fit the message. */
const TRIES = [
  [UNCUT, UNCUT, UNCUT],
  [240, UNCUT, UNCUT],
  [80, UNCUT, UNCUT],
  [0, UNCUT, UNCUT],
  [0, UNCUT, 36],
  [0, 48, 24],
  [0, 32, 16],
] as const;

type Wording = ReturnType<typeof storeWording>;

/**
 * Builds the fullest message first and returns the first attempt that fits. The drawer and profit
 * figures do not depend on the caps, so they are worked out once, before the loop. A closure
 * without `period_start` gets no profit section.
 */
export function formatStoredZReportWhatsAppMessage(closure: CashClosureRow, maxChars = MAX_BODY_CHARS): string {
  const limit = Math.min(MAX_BODY_CHARS, Math.max(MIN_LIMIT, maxChars));
  const words = storeWording();
  const drawer = drawerLines(closure, words);
  const profit = closure.period_start ? dayProfitForClosure(closure) : null;

  // Notes shrink first and then vanish; after that the method names are cut, and then the store's
  // name as well. The profit section stays through all these attempts.
  for (const [notesCap, storeCap, methodCap] of TRIES) {
    const message = [
      ...headLines(closure, words, storeCap, 80),
      ...paymentLines(closure, words, methodCap),
      ...drawer,
      ...(profit ? profitLines(profit, words) : []),
      ...(notesCap > 0 ? notesLines(closure, words, notesCap) : []),
    ].join('\n');
    if (message.length <= limit) return message;
  }

  // Last resort: profit and notes are gone, names are at their shortest, and payment lines are
  // dropped as needed.
  const head = headLines(closure, words, 32, 32);
  // What the head and the drawer leave over for payments. It is negative when those two alone are
  // over the limit.
  const budget = limit - [...head, ...drawer].join('\n').length;
  const payments = bulletsWithin(paymentLines(closure, words, 16), budget);
  // The cut matters only when head and drawer exceed the limit by themselves, as the payments keep
  // to the budget.
  return truncateUtf16Safe([...head, ...payments, ...drawer].join('\n'), limit);
}

/** Each line costs its length and a line feed. */
function bulletsWithin(bullets: string[], budget: number): string[] {
  // The marker is 5 characters, so it costs 6 with its line feed.
  const moreCost = MORE_BULLET.length + 1;
  if (budget < moreCost) return [];
  let left = budget;
  for (const [index, bullet] of bullets.entries()) {
    left -= bullet.length + 1;
    // Each bullet but the last must leave room for the marker, so the marker fits whenever it is
    // needed. With two bullets of 20 characters and a budget of 40, the first leaves 19 and the
    // second would leave -2. The result is the first bullet and the marker, 27 in all.
    if (left < (index < bullets.length - 1 ? moreCost : 0)) return [...bullets.slice(0, index), MORE_BULLET];
  }
  return bullets;
}

/**
 * Gathers the store's formats, language and currency factor once per message, so all sections are
 * worded alike.
 */
function storeWording() {
  const store = storePresentation();
  const language = tenantLanguage();
  const factor = getTenantMinorUnitFactor();
  const label = (concept: PrintConceptId) => printLabel(language, concept);
  const money = (amount: Minor) => store.money(toMajor(amount, factor));
  return {
    ...store,
    language,
    label,
    money,
    // Drops a colon at the end of the label, because the lines that use this add their own
    // punctuation: 'Closed by:' becomes 'Closed by'.
    bareLabel: (concept: PrintConceptId) => label(concept).replace(/:$/, '').trim(),
    // The empty first entry becomes a blank line above the heading once the lines are joined.
    heading: (icon: string, concept: PrintConceptId) => ['', `${icon} *${label(concept)}*`],
    bullet: (concept: PrintConceptId, amount: Minor, sign = '') => `• ${label(concept)}: ${sign}${money(amount)}`,
  };
}

/**
 * For text that people typed. Link schemes go before the cut, so they use up none of the cap.
 */
function typedText(text: string, cap: number): string {
  return truncateUtf16Safe(stripLinkSchemes(text).trim(), cap);
}

/**
 * Ends with the heading of the payment section, so the payment lines must follow directly.
 */
function headLines(closure: CashClosureRow, words: Wording, storeCap: number, closerCap: number): string[] {
  const { bareLabel, bullet, heading, number } = words;
  return [
    `📊 *${bareLabel('dashboard.zReport')} #${number(closure.z_number)} - ${typedText(words.businessName, storeCap)}*`,
    `📅 *${bareLabel('dashboard.businessDateLabel')}:* ${words.date(closure.business_date)}`,
    `👤 *${bareLabel('print.zReport.closedBy')}:* ${typedText(closerName(closure), closerCap)}`,
    ...heading('💰', 'dashboard.salesSummary'),
    bullet('dashboard.grossCollections', closure.gross_collected_cents),
    bullet('dashboard.refunds', closure.refunded_cents),
    bullet('dashboard.netCollections', closure.net_collected_cents),
    `• ${fillPlaceholders(words.label('dashboard.billsCount'), { count: number(closure.bill_count) })}`,
    ...heading('💳', 'dashboard.paymentBreakdown'),
  ];
}

function paymentLines(
  closure: CashClosureRow,
  { language, label, money, number }: Wording,
  methodCap: number,
): string[] {
  const entries = parseJson(closure.payment_methods_json);
  // Stored JSON that is not a list, or is an empty one, gives a single line saying none.
  if (!isList(entries) || entries.length === 0) return [`• ${label('print.zReport.none')}`];
  return entries.map(fieldsOf).map((entry) => {
    // A missing or blank method name is passed on as an empty text; another name goes unchanged,
    // including its outer spaces.
    const stored = toText(entry.method ?? '');
    const method = truncateUtf16Safe(localizeWhatsAppPaymentMethod(language, stored.trim() && stored), methodCap);
    // An amount or count that is not a number is shown as 0.
    return `• ${method}: ${money(toNumber(entry.total_cents) || 0)} (${number(toNumber(entry.count) || 0)})`;
  });
}

function drawerLines(closure: CashClosureRow, { bullet, heading, label }: Wording): string[] {
  const { opening_float_cents: float, variance_cents: variance } = closure;
  // The sign decides the wording: -500 is short, 500 is over, and only exactly 0 gets the check
  // mark.
  const indicator =
    variance === 0
      ? `✅ ${label('dashboard.varianceExact')}`
      : `${WARNING} ${label(variance < 0 ? 'dashboard.varianceShort' : 'dashboard.varianceOver')}`;
  // An opening float of 0 gets no line, while the other figures appear even when they are 0.
  return [
    ...heading('💵', 'dashboard.drawerReconciliation'),
    ...(float === 0 ? [] : [bullet('dashboard.openingFloat', float)]),
    bullet('dashboard.expectedCash', closure.expected_cash_cents),
    bullet('dashboard.countedCash', closure.counted_cash_cents),
    `${bullet('dashboard.variance', variance)} (${indicator})`,
  ];
}

function profitLines(profit: DayProfit, { bullet, heading, label, money, number }: Wording): string[] {
  // The minus is added only to amounts above zero, so a zero or negative deduction does not get a
  // second sign.
  const deduction = (concept: PrintConceptId, amount: Minor) => bullet(concept, amount, amount > 0 ? '−' : '');
  const { unknown_cost_quantity: unknownCosts, salary_expenses_cents: salary = 0 } = profit;
  // Lines that do not apply come out as false, and the filter at the end removes them. Without it
  // the join would print the word 'false'.
  return [
    ...heading('📈', 'print.zReport.dayProfit'),
    bullet('print.zReport.cashTotal', profit.cash_total_cents),
    profit.tax_cents !== 0 && deduction('print.zReport.taxCollected', profit.tax_cents),
    profit.bonus_cents !== 0 && bullet('print.zReport.bonusPaid', profit.bonus_cents, '−'),
    deduction('print.zReport.ingredientCost', profit.ingredient_cost_cents),
    deduction('print.zReport.expenses', profit.expenses_cents),
    profit.payroll_cents !== 0 && bullet('print.zReport.payroll', profit.payroll_cents, '−'),
    `• *${label('print.zReport.netProfit')}: ${money(profit.net_profit_cents)}*`,
    unknownCosts > 0 &&
      `${WARNING} ${fillPlaceholders(label('print.zReport.costPartial'), { count: number(unknownCosts) })}`,
    salary > 0 &&
      `${INFORMATION} ${fillPlaceholders(label('print.zReport.salaryExpensesSkipped'), { amount: money(salary) })}`,
    profit.payroll_unavailable && `${WARNING} ${label('print.zReport.payrollUnavailable')}`,
    profit.adjusted_after_close && `${INFORMATION} ${label('print.zReport.adjustedAfterClose')}`,
  ].filter((line) => typeof line === 'string');
}

/**
 * Empty notes are shown as none. That is why the caller omits this section at a cap of 0: it would
 * say none even where notes exist.
 */
function notesLines({ notes }: CashClosureRow, { bareLabel, label }: Wording, cap: number): string[] {
  return [
    '',
    `📝 *${bareLabel('dashboard.closureNotes')}:* ${typedText(notes ?? '', cap) || label('print.zReport.none')}`,
  ];
}
