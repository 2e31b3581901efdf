/** The texts that layouts take from a document, made printer-safe. That includes labels, which a template may set. */
import type { DirectionalText, LabelledName, SemanticLabel } from '../documents/values.ts';
import { printLabel } from '../labels/catalogue.ts';
import { fillPlaceholders } from '../labels/placeholders.ts';
import { PAYMENT_METHOD_CONCEPTS } from '../labels/vocabulary.ts';
import { wrapToDisplayCells } from '../text/display-cells.ts';
import { centered, fontB, safePrinterText } from '../text/tokens.ts';
import type { Section } from './sheet.ts';

const RECEIPT_BRANDING = 'Pellic POS - support@pellic.example';

export const labelOf = (label: SemanticLabel) => safePrinterText(label.primary);
export const printed = (value: DirectionalText) => safePrinterText(value.text);
export const labelled = (label: SemanticLabel, value: string) => safePrinterText(`${label.primary}: ${value}`);

export function tableText({ label, name }: LabelledName): string {
  return safePrinterText(fillPlaceholders(label.primary, { name: name.text }));
}

export function formatTableLabel(tableName: string, language: string | undefined): string {
  return fillPlaceholders(printLabel(language, 'pos.tableLabel'), { name: tableName });
}

export function capitalize(text: string): string {
  return text.replace(/^./su, (first) => first.toUpperCase());
}

/** Cash, card and wallet are translated; a method that the shop named prints as stored. */
export function resolvePaymentMethodLabel(method: string, language: string | undefined): string {
  const conceptId = PAYMENT_METHOD_CONCEPTS.get(method.toLowerCase());
  return conceptId ? printLabel(language, conceptId) : capitalize(method);
}

export function maskPhoneOnReceipt(phone: string): string {
  return phone.slice(-4).padStart(phone.length, 'x');
}

export function appendPoweredByFooter(sections: Section[], columns: number): void {
  sections.push('', '', ...wrapToDisplayCells(RECEIPT_BRANDING, columns).map((line) => centered(fontB(line))));
}
