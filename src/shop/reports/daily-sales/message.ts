/** The daily sales as a WhatsApp message. When it is too long, the products are cut first and the totals last. */
import { getSettingValue } from '../../../db/settings/settings-store.ts';
import { localizeWhatsAppPaymentMethod } from '../../../print/labels/message-methods.ts';
import { reportLabeler } from '../../../print/labels/report-labels.ts';
import { MAX_BODY_CHARS, stripLinkSchemes, truncateUtf16Safe } from '../../../rules/whatsapp/message-text.ts';
import { storePresentation } from '../presentation.ts';
import type { DailySalesExportDataset } from './dataset.ts';
import { isDailySalesOrderDiscountRow } from './items.ts';

/**
 * Stands for "no limit" in a step: `slice(0, WHOLE)` keeps the list as it is, and no name is
 * longer than infinity.
 */
const WHOLE = Number.POSITIVE_INFINITY;
/**
 * It starts with its own line break, so it is appended without another one and takes four
 * characters.
 */
const OMISSION = '\n...';

const SALES_LINES = [
  ['dashboard.grossCollections', 'gross_collected'],
  ['dashboard.refunds', 'refunds_issued'],
  ['dashboard.netCollections', 'net_collected'],
  ['pos.tax', 'tax_total'],
  ['pos.discount', 'discount_total'],
  ['receipt.serviceCharge', 'service_charge_total'],
  ['pos.packaging', 'packaging_charge_total'],
  ['pos.delivery', 'delivery_charge_total'],
] as const;

/**
 * One set of limits for a trial of the message: two name lengths, how many products to list, and
 * the length of their names.
 */
type Step = readonly [storeName: number, methodName: number, products: number, productName: number];

/**
 * Both the last step of the list and the base of the line-by-line fallback, so the two begin from
 * the same names.
 */
const SHORTEST: Step = [40, 16, 0, 0];

/**
 * The order is the policy, as the first step that fits wins. Product names shrink before products
 * are dropped, and the store and method names are shortened only once no product is left.
 */
const SHORTENING_STEPS: readonly Step[] = [
  [WHOLE, WHOLE, 5, WHOLE],
  [WHOLE, WHOLE, 5, 80],
  [WHOLE, WHOLE, 5, 48],
  [WHOLE, WHOLE, 5, 24],
  [WHOLE, WHOLE, 3, 32],
  [WHOLE, WHOLE, 2, 28],
  [WHOLE, WHOLE, 1, 24],
  [WHOLE, WHOLE, 0, 0],
  [60, 24, 0, 0],
  SHORTEST,
];

/**
 * Writes the text anew for each step and returns the first one within the limit. If even the
 * shortest is too long, the payments are added line by line instead.
 */
export function formatDailySalesWhatsAppMessage(dataset: DailySalesExportDataset): string {
  const write = writerOf(dataset);
  for (const step of SHORTENING_STEPS) {
    const { core, payments, products } = write(step);
    // Without products the join ends in a line break, which `trim` removes, so that it does not
    // count towards the length.
    const text = [core, ...payments, '', ...products].join('\n').trim();
    if (text.length <= MAX_BODY_CHARS) return text;
  }
  const { core, payments } = write(SHORTEST);
  return withLinesThatFit(core, payments);
}

/**
 * Adds lines as long as they fit and marks the place where it stops.
 */
function withLinesThatFit(core: string, lines: readonly string[]): string {
  let text = truncateUtf16Safe(core, MAX_BODY_CHARS);
  for (const [index, line] of lines.entries()) {
    const room = MAX_BODY_CHARS - text.length;
    // Room for the omission mark is kept back unless this is the last line. With 30 characters
    // left, a line of 25 needs 1 + 25 + 5 = 31 and is replaced by the mark, but as the last line
    // it needs only 26 and is added.
    const reserve = index < lines.length - 1 ? OMISSION.length + 1 : 0;
    if (1 + line.length + reserve > room) return OMISSION.length <= room ? text + OMISSION : text;
    text += `\n${line}`;
  }
  return text;
}

/** Gives the text's parts for a step. `core` runs up to the heading of the payments. */
function writerOf({ summary, items }: DailySalesExportDataset) {
  // What does not depend on a step is prepared once here, and the returned function only applies
  // the limits.
  const language = getSettingValue('language') || 'en';
  const label = reportLabeler(language);
  const { businessName, money, number, date } = storePresentation();
  const orNone = (lines: string[]) => (lines.length > 0 ? lines : [`• ${label('print.zReport.none')}`]);
  const [start, end] = [date(summary.from_date), date(summary.to_date)];
  const figures = [
    summary.day_count === 1
      ? `📅 *${label('dashboard.businessDateLabel').replace(/:$/, '').trim()}:* ${start}`
      : `📅 ${label('dashboard.periodWindow', { start, end })}`,
    [
      label('dashboard.ordersCount', { count: number(summary.order_count) }),
      label('dashboard.billsCount', { count: number(summary.paid_bill_count) }),
    ].join(' · '),
    '',
    `💰 *${label('dashboard.salesSummary')}*`,
    ...SALES_LINES.map(([concept, field]) => `• ${label(concept)}: ${money(summary[field])}`),
    '',
    `💳 *${label('dashboard.paymentBreakdown')}*`,
  ];
  // `filter` makes a new array, so sorting it leaves the order of the dataset's items alone. Order
  // discounts are not products and must not take a rank.
  const bestSellers = items
    .filter((item) => !isDailySalesOrderDiscountRow(item))
    .sort(
      (a, b) =>
        b.net_item_sales - a.net_item_sales || b.quantity - a.quantity || a.product_name.localeCompare(b.product_name),
    );

  return ([storeLength, methodLength, productCount, nameLength]: Step) => {
    const store = truncateUtf16Safe(stripLinkSchemes(businessName).trim(), storeLength);
    const payments = summary.payment_methods.map(
      ({ method, total }) =>
        `• ${truncateUtf16Safe(localizeWhatsAppPaymentMethod(language, method), methodLength)}: ${money(total)}`,
    );
    const products = bestSellers.slice(0, productCount).map((item, index) => {
      // A line break inside a product name would split its line. The spaces are collapsed before
      // the cut, so that the limit is spent on visible text.
      const name = truncateUtf16Safe(stripLinkSchemes(item.product_name).replace(/\s+/g, ' ').trim(), nameLength);
      return `${number(index + 1)}. ${name} (${number(item.quantity)}) - ${money(item.net_item_sales)}`;
    });
    return {
      core: [`📊 *${label('dashboard.dailySalesWhatsAppTitle')} - ${store}*`, ...figures].join('\n'),
      payments: orNone(payments),
      products: productCount > 0 ? [`🏆 *${label('dashboard.topProducts')}*`, ...orNone(products)] : [],
    };
  };
}
