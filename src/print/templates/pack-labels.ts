import { fieldsOf, isList, isOneOf, isRecord, toText } from '../../rules/fields.ts';
import { printLabel } from '../labels/catalogue.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import { sanitizeTemplateLabelText } from './printer-tokens.ts';

// The labels of a country pack's receipt templates are text from outside the shop: they are checked when the pack is
// installed, where one bad label refuses it, and cleaned again each time they print.

/** The labels that a pack may replace, and the catalogue label that prints when it does not. */
const TEMPLATE_LABEL_CONCEPTS = {
  invoice: 'print.invoiceTitle',
  taxInvoice: 'print.taxInvoiceTitle',
  subtotal: 'pos.subtotal',
  discount: 'pos.discount',
  tax: 'pos.tax',
  total: 'print.grandTotal',
  serviceCharge: 'receipt.serviceCharge',
  deliveryCharge: 'pos.delivery',
  packagingCharge: 'pos.packaging',
  taxIncluded: 'receipt.taxIncluded',
  footerThanks: 'print.thankYouShort',
} as const satisfies Record<string, PrintConceptId>;

export type TemplateLabelId = keyof typeof TEMPLATE_LABEL_CONCEPTS;

const TEMPLATE_LABEL_IDS = Object.keys(TEMPLATE_LABEL_CONCEPTS);
const TEMPLATE_LABELS_MAX_ENTRIES = 64;
const TEMPLATE_LABELS_MAX_VALUE_LENGTH = 120;

/** In the order in which they print, however a template lists them. */
const TEMPLATE_CHARGE_ROW_IDS = ['serviceCharge', 'deliveryCharge', 'packagingCharge'] as const;

export function validateTemplateLabelsMap(labels: unknown): void {
  if (labels === undefined || labels === null) return;
  if (!isRecord(labels)) {
    throw new Error('Print template labels must be an object mapping semantic label ids to strings');
  }
  const entries = Object.entries(labels);
  if (entries.length > TEMPLATE_LABELS_MAX_ENTRIES) {
    throw new Error(`Print template labels exceed the maximum of ${TEMPLATE_LABELS_MAX_ENTRIES} entries`);
  }
  for (const [key, text] of entries) {
    if (!TEMPLATE_LABEL_IDS.includes(key)) {
      throw new Error(`Unknown print template label id "${key}". Supported ids: ${TEMPLATE_LABEL_IDS.join(', ')}`);
    }
    if (typeof text !== 'string' || text === '' || text.length > TEMPLATE_LABELS_MAX_VALUE_LENGTH) {
      throw new Error(
        `Print template label "${key}" must be a non-empty string of at most ${TEMPLATE_LABELS_MAX_VALUE_LENGTH} characters`,
      );
    }
  }
}

export function validateTemplateChargeRows(rows: unknown): void {
  if (rows === undefined || rows === null) return;
  if (!isList(rows)) throw new Error('Print template totals.chargeRows must be an array of supported charge-row ids');
  for (const [index, row] of rows.entries()) {
    if (!isOneOf(TEMPLATE_CHARGE_ROW_IDS, row)) {
      const supported = TEMPLATE_CHARGE_ROW_IDS.join(', ');
      throw new Error(`Unknown print template charge row "${toText(row)}". Supported ids: ${supported}`);
    }
    if (rows.indexOf(row) < index) throw new Error(`Duplicate print template charge row "${row}"`);
  }
}

export function declaredTemplateChargeRows(rows: unknown): (typeof TEMPLATE_CHARGE_ROW_IDS)[number][] {
  return isList(rows) ? TEMPLATE_CHARGE_ROW_IDS.filter((id) => rows.includes(id)) : [];
}

/** The cleaned text, cut to at most `columns` UTF-16 code units; ".." marks the cut where there is room for it. */
export function fitTemplateLabel(text: unknown, columns: number): string {
  const clean = sanitizeTemplateLabelText(text);
  if (!Number.isInteger(columns) || columns < 1 || clean.length <= columns) return clean;
  return columns <= 3 ? clean.slice(0, columns) : `${clean.slice(0, columns - 2)}..`;
}

/** The pack's own text for a label, or the catalogue's when the pack has none that survives the cleaning. */
export function resolveTemplateLabel(labels: unknown, id: TemplateLabelId, lang: string, columns?: number): string {
  const own = fieldsOf(labels)[id];
  const label =
    (typeof own === 'string' && sanitizeTemplateLabelText(own)) || printLabel(lang, TEMPLATE_LABEL_CONCEPTS[id]);
  return columns === undefined ? label : fitTemplateLabel(label, columns);
}
