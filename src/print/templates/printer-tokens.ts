import { toText } from '../../rules/fields.ts';

// A printer line treats "{BOLD}", "{/CENTER}" and the like as commands, and whatever follows "{RAW_BYTES:" as bytes
// for the printer, closing brace or not. No label from a file or a pack may carry either.
const PRINTER_TOKEN = /\{[A-Z_/]+\}|\{RAW_BYTES:(?:[^}]*\})?/g;

export function hasPrinterToken(text: string): boolean {
  return text.search(PRINTER_TOKEN) !== -1;
}

/** Removes printer tokens until none is left, because removing one can join the text around it into another. */
export function sanitizeTemplateLabelText(text: unknown): string {
  let clean = toText(text ?? '');
  while (hasPrinterToken(clean)) clean = clean.replace(PRINTER_TOKEN, '');
  return clean;
}
