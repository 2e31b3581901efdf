/** The placeholders and their renderer. The template editor shares them, so a preview reads like the sent message. */
import { type Fields, isOneOf, toText } from '../fields.ts';
import { numberFormatter } from '../regional/formatters.ts';

const CATALOGUE = [
  ['customer_name', 'customer', 'Customer Name', 'Alex'],
  ['customer_phone', 'customer', 'Customer Phone', '+10000000000'],
  ['visit_count', 'customer', 'Visit Count', '5'],
  ['last_visit_date', 'customer', 'Last Visit Date', '2026-10-15'],
  ['total_spent', 'customer', 'Total Spent', '2,450.00'],
  ['bill_no', 'order', 'Bill #', 'INV-1042'],
  ['order_date', 'order', 'Order Date', '2026-10-22 14:30'],
  ['order_items', 'order', 'Order Items', '2x Cappuccino - 380.00\n1x Croissant - 150.00'],
  ['total', 'order', 'Bill Total', '530.00'],
  ['payment_method', 'order', 'Payment Method', 'Cash'],
  ['points_earned', 'loyalty', 'Points Earned', '11'],
  ['points_balance', 'loyalty', 'Points Balance', '180'],
  ['points_value', 'loyalty', 'Points Value', '180.00'],
  ['stamps_earned', 'stamps', 'Stamps Earned On This Purchase', '1'],
  ['stamps_progress', 'stamps', 'Stamps Collected', '3'],
  ['stamps_needed', 'stamps', 'Stamps Per Gift', '5'],
  ['stamps_left', 'stamps', 'Stamps Left', '2'],
  ['gifts_ready', 'stamps', 'Gifts Ready', '1'],
  ['card_number', 'stamps', 'Card Number', '99 1234 5678'],
  ['store_name', 'store', 'Store Name', 'Mirel Cafe'],
  ['store_phone', 'store', 'Store Phone', '+10000000001'],
  ['feedback_link', 'store', 'Feedback Link', 'https://example.com/feedback'],
  ['instagram', 'store', 'Instagram', '@harbrin'],
] as const;

export type PlaceholderKey = (typeof CATALOGUE)[number][0];
export type PlaceholderValues = Readonly<Partial<Record<PlaceholderKey, string | number | null>>>;

const WHATSAPP_PLACEHOLDER_KEYS = CATALOGUE.map(([key]) => key);

export const WHATSAPP_PLACEHOLDERS = CATALOGUE.map(([key, category, label, sample]) => ({
  key,
  token: `{${key}}`,
  category,
  label,
  sample,
}));

/** The values of a preview: the samples, except where the store has its own. Exported for the screens. */
export function buildSampleWhatsAppContext(overrides: Fields = {}): PlaceholderValues {
  return Object.fromEntries(
    WHATSAPP_PLACEHOLDERS.map(({ key, sample }) => {
      const own = toText(overrides[key] ?? '');
      return [key, own.trim() ? own : sample];
    }),
  );
}

interface RenderOptions {
  readonly locale?: string;
  /** An empty text counts as zero. */
  readonly omitLinesWhenZero?: readonly PlaceholderKey[];
}

/** Fills in one pass, so a name that looks like a placeholder is sent as it was typed. */
export function renderWhatsAppTemplate(body: unknown, context: PlaceholderValues, options: RenderOptions = {}): string {
  if (typeof body !== 'string') return '';
  const zeroKeys = options.omitLinesWhenZero?.filter((key) => Number(context[key]) === 0) ?? [];
  return body
    .split('\n')
    .filter((line) => !zeroKeys.some((key) => line.includes(`{${key}}`)))
    .join('\n')
    .replace(/\{(\w+)\}/g, (token, key: string) =>
      isOneOf(WHATSAPP_PLACEHOLDER_KEYS, key) ? valueText(context[key], options.locale) : token,
    )
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function valueText(value: PlaceholderValues[PlaceholderKey], locale: string | undefined): string {
  if (typeof value !== 'number' || !locale) return String(value ?? '');
  try {
    return numberFormatter(locale, { maximumFractionDigits: 2 }).format(value);
  } catch {
    return String(value);
  }
}
