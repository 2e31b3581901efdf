import type { LabelTable, PrintConceptId } from './concepts.ts';
import { ar } from './languages/ar.ts';
import { az } from './languages/az.ts';
import { bn } from './languages/bn.ts';
import { de } from './languages/de.ts';
import { en } from './languages/en.ts';
import { es } from './languages/es.ts';
import { fa } from './languages/fa.ts';
import { fil } from './languages/fil.ts';
import { fr } from './languages/fr.ts';
import { hi } from './languages/hi.ts';
import { hy } from './languages/hy.ts';
import { id } from './languages/id.ts';
import { it } from './languages/it.ts';
import { ja } from './languages/ja.ts';
import { ka } from './languages/ka.ts';
import { kk } from './languages/kk.ts';
import { ko } from './languages/ko.ts';
import { ky } from './languages/ky.ts';
import { ne } from './languages/ne.ts';
import { nl } from './languages/nl.ts';
import { pt } from './languages/pt.ts';
import { ru } from './languages/ru.ts';
import { sq } from './languages/sq.ts';
import { tg } from './languages/tg.ts';
import { th } from './languages/th.ts';
import { tk } from './languages/tk.ts';
import { tr } from './languages/tr.ts';
import { uk } from './languages/uk.ts';
import { ur } from './languages/ur.ts';
import { uz } from './languages/uz.ts';
import { vi } from './languages/vi.ts';
import { zh } from './languages/zh.ts';
import { zhTw } from './languages/zh-tw.ts';

/** The languages a shop may print in, in the order in which they are offered. */
// biome-ignore format: one code a line would hide the list
export const PRINT_LABEL_LANGUAGES = [
  'en', 'es', 'de', 'tr', 'th', 'fil', 'fr', 'it', 'pt', 'ru', 'fa', 'ar', 'ur', 'ja', 'zh', 'zh-tw', 'ko',
  'id', 'nl', 'hi', 'bn', 'sq', 'vi', 'ne', 'ky', 'kk', 'uz', 'tg', 'tk', 'az', 'hy', 'ka', 'uk',
] as const;

export type PrintLanguage = (typeof PRINT_LABEL_LANGUAGES)[number];

/** Every language's table, each from its own file in `languages/`. */
// biome-ignore format: laid out like the list above
const PRINT_LABELS: Readonly<Record<PrintLanguage, LabelTable>> = {
  en, es, de, tr, th, fil, fr, it, pt, ru, fa, ar, ur, ja, zh, 'zh-tw': zhTw, ko,
  id, nl, hi, bn, sq, vi, ne, ky, kk, uz, tg, tk, az, hy, ka, uk,
};

const LANGUAGE_CODES: ReadonlySet<unknown> = new Set(PRINT_LABEL_LANGUAGES);

/** Codes match exactly: "EN" and "zh-TW" are not print languages. */
export function isGeneratedPrintLanguage(lang: unknown): lang is PrintLanguage {
  return LANGUAGE_CODES.has(lang);
}

/** The text of a label, in English when the language has no table. Placeholders are left for the caller to fill. */
export function printLabel(lang: string | null | undefined, conceptId: PrintConceptId): string {
  return PRINT_LABELS[isGeneratedPrintLanguage(lang) ? lang : 'en'][conceptId];
}
