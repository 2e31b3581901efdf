/** A bill from its stored rows to bytes, in whichever layout the shop has chosen. */
import { fieldsOf, parseJson } from '../../rules/fields.ts';
import { buildBillDocument } from '../documents/bill.ts';
import type { PrintDocument } from '../documents/bill-document.ts';
import { applyMerchantTemplate } from '../templates/apply-template.ts';
import { validateMerchantTemplate } from '../templates/merchant-template.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { buildBillPrintData } from './bill-print-data.ts';
import { renderBillDocumentToClassicLines } from './classic-receipt.ts';
import { renderBillDocumentToCompactLines } from './compact-receipt.ts';
import { type StoredRecord, textOf } from './order-records.ts';
import { type PackReceiptOptions, type PackTemplateRow, pluginReceiptLines } from './pack-receipt.ts';
import { buildBillPrintContext, normalizePrintLanguage } from './print-context.ts';
import type { ReceiptRenderOptions } from './receipt-rows.ts';
import { type EncodedSheet, encodeSheet, type LayoutPipelineResult, type Sheet } from './sheet.ts';
import { maskPhoneOnReceipt } from './wording.ts';

export interface ReceiptRecords {
  /** With its `items`, their `addons`, and its `table` attached. */
  order: StoredRecord;
  /** With its `refund_lines` attached. */
  bill: StoredRecord;
  business: StoredRecord;
}

export interface ReceiptPipelineOptions extends PackReceiptOptions {
  additionalLanguage?: string;
  /** Like `preserveCurrencySymbol`, for the classic and compact layouts only. */
  maskCustomerPhone?: boolean;
  preserveCurrencySymbol?: boolean;
}

type BillLayout = (document: PrintDocument, options: ReceiptRenderOptions) => Sheet;

/** Older databases name their layout freely. */
export function normalizeReceiptTemplate(template: unknown): 'classic' | 'compact' {
  const letters = textOf(template)
    .toLowerCase()
    .replace(/[^a-z]/g, '');
  return /compact|minimal/.test(letters) ? 'compact' : 'classic';
}

function renderBill(
  layOut: BillLayout,
  { order, bill, business: stored }: ReceiptRecords,
  options: ReceiptPipelineOptions,
): LayoutPipelineResult<PrintDocument> {
  // Masked before the document is built, so that text and image show the same digits.
  const business = options.maskCustomerPhone
    ? { ...stored, customer_phone: maskPhoneOnReceipt(textOf(fieldsOf(stored).customer_phone)) }
    : stored;
  const context = buildBillPrintContext({ ...options, business });
  const document = buildBillDocument(buildBillPrintData(order, bill, business, options.isReprint ?? false), context);
  const language = normalizePrintLanguage(options.language);
  return {
    document,
    ...encodeSheet(layOut(document, { ...options, ...context, language, maskCustomerPhone: false }), options),
  };
}

export function renderClassicReceiptViaDocument(records: ReceiptRecords, options: ReceiptPipelineOptions) {
  return renderBill(renderBillDocumentToClassicLines, records, options);
}

export function renderCompactReceiptViaDocument(records: ReceiptRecords, options: ReceiptPipelineOptions) {
  return renderBill(renderBillDocumentToCompactLines, records, options);
}

/** A template that is not active (it has no `payloadJson`) or no longer valid never reaches the layout: the plain receipt prints. */
export function renderMerchantReceiptViaDocument(
  records: ReceiptRecords,
  template: { id: string; payloadJson: string | undefined },
  options: ReceiptPipelineOptions,
): EncodedSheet & { fellBackToClassic: boolean } {
  const checked = template.payloadJson === undefined ? null : validateMerchantTemplate(parseJson(template.payloadJson));
  const layOut: BillLayout = (document, layoutOptions) =>
    renderBillDocumentToClassicLines(
      checked?.ok ? applyMerchantTemplate(document, checked.value) : document,
      layoutOptions,
    );
  const result = renderBill(layOut, records, { ...options, maskCustomerPhone: false, preserveCurrencySymbol: false });
  if (checked?.ok) return { ...result, fellBackToClassic: false };

  const warning: PrintWarning = {
    field: 'bill_template',
    text: template.id,
    message: checked
      ? `Merchant template ${template.id} failed validation (${checked.errors[0]}); rendered with the classic layout.`
      : `Merchant template ${template.id} is not active; rendered with the classic layout.`,
  };
  return { ...result, warnings: [warning, ...result.warnings], fellBackToClassic: true };
}

/** A pack receipt has one language. So does the classic receipt that is printed instead when the template is gone. */
export function renderPluginReceipt(
  records: ReceiptRecords,
  template: PackTemplateRow | null,
  options: ReceiptPipelineOptions,
): EncodedSheet & { columns?: number } {
  if (!template) return renderClassicReceiptViaDocument(records, { ...options, additionalLanguage: undefined });
  const warnings: PrintWarning[] = [];
  const { columns, ...sheet } = pluginReceiptLines(template, records, options, warnings);
  return { ...encodeSheet(sheet, { ...options, columns }, warnings), columns };
}
