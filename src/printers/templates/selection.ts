import { fieldsOf, isOneOf, parseJson, trimmedText } from '../../rules/fields.ts';
import {
  loadActiveMerchantPrintTemplate,
  loadInstalledPrintTemplate,
  loadMerchantPrintTemplateRow,
} from './lookups.ts';

export const CORE_BILL_TEMPLATES = ['classic', 'compact'] as const;

const SOURCES = ['core', 'pack', 'merchant'] as const;

/** What the `bill_template` setting chooses: a built-in layout, a country pack's template or one of the shop's own. */
export interface BillTemplateSelection {
  readonly source: (typeof SOURCES)[number];
  readonly id: string;
}

function isCoreBillTemplate(value: unknown): value is (typeof CORE_BILL_TEMPLATES)[number] {
  return isOneOf(CORE_BILL_TEMPLATES, value);
}

/**
 * Reads a selection from a record, its JSON text, or the bare name that older databases hold. For a record only the
 * shape is checked; a bare name must match an existing layout or template.
 */
export function parseBillTemplateSelection(rawValue: unknown): BillTemplateSelection | null {
  const text = trimmedText(rawValue);
  if (!text) return structuredSelection(rawValue);
  return structuredSelection(parseJson(text)) ?? selectionNamed(text);
}

function serializeBillTemplateSelection({ source, id }: BillTemplateSelection): string {
  return JSON.stringify({ source, id });
}

/** The one form in which a selection is stored; null when the value resolves to none. */
export function upgradeBillTemplateValue(rawValue: unknown): string | null {
  const selection = parseBillTemplateSelection(rawValue);
  return selection && serializeBillTemplateSelection(selection);
}

/** Whether the value names a layout that can print now. */
export function isAvailableBillTemplate(value: unknown): boolean {
  const selection = parseBillTemplateSelection(value);
  switch (selection?.source) {
    case 'core':
      return isCoreBillTemplate(selection.id);
    case 'pack':
      return loadInstalledPrintTemplate(selection.id) !== null;
    case 'merchant':
      return loadActiveMerchantPrintTemplate(selection.id) !== null;
    default:
      return false;
  }
}

function structuredSelection(value: unknown): BillTemplateSelection | null {
  const { source, id } = fieldsOf(value);
  return isOneOf(SOURCES, source) && typeof id === 'string' && id !== '' ? { source, id } : null;
}

function selectionNamed(name: string): BillTemplateSelection | null {
  if (isCoreBillTemplate(name.toLowerCase())) return { source: 'core', id: name.toLowerCase() };
  if (loadInstalledPrintTemplate(name)) return { source: 'pack', id: name };
  if (loadMerchantPrintTemplateRow(name)) return { source: 'merchant', id: name };
  return null;
}
