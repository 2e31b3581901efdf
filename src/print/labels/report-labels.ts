import type { TextDirection } from '../text/direction.ts';
import { isGeneratedPrintLanguage, type PrintLanguage, printLabel } from './catalogue.ts';
import { isPrintConceptId, type PrintConceptId } from './concepts.ts';
import { detectPrintLanguageDirection } from './direction.ts';
import { fillPlaceholders, type PlaceholderValues } from './placeholders.ts';
import { PAYMENT_METHOD_CONCEPTS, ROLE_CONCEPTS } from './vocabulary.ts';

type ReportKeyOf<Id> = Id extends `print.report.${infer Key}` ? Key : never;

/** A concept id, or the last segment of one of the report group: "colMetric" is "print.report.colMetric". */
export type ReportLabelKey = PrintConceptId | ReportKeyOf<PrintConceptId>;

export type ReportLabeler = (key: ReportLabelKey, vars?: PlaceholderValues) => string;

/** The print language of a locale tag: "zh-TW" has a table of its own, "pt-BR" takes that of "pt". */
export function printLanguageOfTag(tag: unknown): PrintLanguage | undefined {
  if (typeof tag !== 'string') return undefined;
  const whole = tag.trim().toLowerCase();
  return [whole, whole.split('-')[0]].find(isGeneratedPrintLanguage);
}

export function reportTextDirection(language: string): TextDirection {
  return detectPrintLanguageDirection(language);
}

export function reportLabeler(language: string): ReportLabeler {
  return (key, vars) => {
    const conceptId = key.includes('.') ? key : `print.report.${key}`;
    const text = isPrintConceptId(conceptId) ? printLabel(language, conceptId) : conceptId;
    return vars ? fillPlaceholders(text, vars) : text;
  };
}

/** A method that the shop named itself is shown as it is. */
export function reportPaymentMethodLabel(label: ReportLabeler, method: string): string {
  const key = method.trim().toLowerCase();
  const conceptId = key === 'unknown' ? 'common.unknown' : PAYMENT_METHOD_CONCEPTS.get(key);
  return conceptId ? label(conceptId) : method;
}

export function reportRoleLabel(language: string, role: string): string {
  const conceptId = ROLE_CONCEPTS.get(role.trim().toLowerCase());
  return conceptId ? printLabel(language, conceptId) : role;
}
