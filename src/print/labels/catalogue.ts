import type { LabelTable, PrintConceptId } from './concepts.ts';
import { en } from './languages/en.ts';

/** The languages a shop may print in, in the order in which they are offered. */
// biome-ignore format: one code a line would hide the list
export const PRINT_LABEL_LANGUAGES = [
  'en', 'es', 'de', 'tr', 'th', 'fil', 'fr', 'it', 'pt', 'ru', 'fa', 'ar', 'ur', 'ja', 'zh', 'zh-tw', 'ko',
  'id', 'nl', 'hi', 'bn', 'sq', 'vi', 'ne', 'ky', 'kk', 'uz', 'tg', 'tk', 'az', 'hy', 'ka', 'uk',
] as const;

export type PrintLanguage = (typeof PRINT_LABEL_LANGUAGES)[number];

/** Every language's table, each from its own file in `languages/`. */
const PRINT_LABELS: Readonly<Partial<Record<PrintLanguage, LabelTable>>> = {
  en,
};

const LANGUAGE_CODES: ReadonlySet<unknown> = new Set(PRINT_LABEL_LANGUAGES);

/** Codes match exactly: "EN" and "zh-TW" are not print languages. */
export function isGeneratedPrintLanguage(lang: unknown): lang is PrintLanguage {
  return LANGUAGE_CODES.has(lang);
}

/** The text of a label, in English when the language has no table. Placeholders are left for the caller to fill. */
export function printLabel(lang: string | null | undefined, conceptId: PrintConceptId): string {
  const table = isGeneratedPrintLanguage(lang) ? PRINT_LABELS[lang] : undefined;
  return (table ?? en)[conceptId];
}
