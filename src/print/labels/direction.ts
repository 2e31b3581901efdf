import { containsRtlScript, type TextDirection } from '../text/direction.ts';
import { printLabel } from './catalogue.ts';
import type { PrintConceptId } from './concepts.ts';

const DIRECTION_PROBE_CONCEPTS: readonly PrintConceptId[] = [
  'print.thankYouShort',
  'receipt.reprint',
  'pos.subtotal',
  'receipt.item',
  'print.grandTotal',
];

/** Read from the language's own labels, so that no list of right-to-left languages has to be kept up to date. */
export function detectPrintLanguageDirection(language: string): TextDirection {
  return DIRECTION_PROBE_CONCEPTS.some((id) => containsRtlScript(printLabel(language, id))) ? 'rtl' : 'ltr';
}
