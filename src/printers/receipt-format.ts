/** Turns the `bill_template` setting into a call of the right receipt layout. */
import { log } from '../platform/log.ts';
import {
  normalizeReceiptTemplate,
  type ReceiptPipelineOptions,
  type ReceiptRecords,
  renderClassicReceiptViaDocument,
  renderCompactReceiptViaDocument,
  renderMerchantReceiptViaDocument,
  renderPluginReceipt,
} from '../print/layouts/receipt.ts';
import type { EncodedSheet } from '../print/layouts/sheet.ts';
import { loadActiveMerchantPrintTemplate, loadInstalledPrintTemplate } from './templates/lookups.ts';
import { parseBillTemplateSelection } from './templates/selection.ts';

const PLACEHOLDER_BUSINESS = {
  name: 'Store',
  address: '',
  phone: '',
  taxRegistrationNumber: '',
  country: 'US',
  currency: 'USD',
};

/** `columns` is there for a pack template, which may be narrower than the paper. */
export type FormattedReceipt = EncodedSheet & { columns?: number };

/** Used for printing as text and, with raster capabilities and `preserveCurrencySymbol`, for the raster pass. */
export function formatReceipt(
  stored: ReceiptRecords,
  template: unknown,
  options: ReceiptPipelineOptions,
): FormattedReceipt {
  const records = { ...stored, business: stored.business ?? PLACEHOLDER_BUSINESS };
  const selection = parseBillTemplateSelection(template);
  if (selection?.source === 'pack') {
    const onUnreadablePayments = (message: string) =>
      log.warn('[Printer] Failed to parse payment details JSON:', message);
    return renderPluginReceipt(records, loadInstalledPrintTemplate(selection.id), { ...options, onUnreadablePayments });
  }
  if (selection?.source === 'merchant') {
    const payloadJson = loadActiveMerchantPrintTemplate(selection.id)?.payload_json;
    return renderMerchantReceiptViaDocument(records, { id: selection.id, payloadJson }, options);
  }
  try {
    return normalizeReceiptTemplate(selection?.id ?? template) === 'compact'
      ? renderCompactReceiptViaDocument(records, options)
      : renderClassicReceiptViaDocument(records, options);
  } catch (error) {
    log.error('[Printer] formatReceipt error:', error);
    throw error;
  }
}
