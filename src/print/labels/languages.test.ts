import { describe, expect, it } from 'vitest';
import { displayCellWidth } from '../text/display-cells.ts';
import { PRINT_LABEL_LANGUAGES, type PrintLanguage, printLabel } from './catalogue.ts';
import { PRINT_CONCEPT_IDS, type PrintConceptId } from './concepts.ts';
import { detectPrintLanguageDirection } from './direction.ts';

/** The Unicode scripts of the languages that are not written in Latin letters. */
const SCRIPTS: Partial<Record<PrintLanguage, readonly string[]>> = {
  ar: ['Arabic'],
  bn: ['Bengali'],
  fa: ['Arabic'],
  hi: ['Devanagari'],
  hy: ['Armenian'],
  ja: ['Han', 'Hiragana', 'Katakana'],
  ka: ['Georgian'],
  kk: ['Cyrillic'],
  ko: ['Hangul'],
  ky: ['Cyrillic'],
  ne: ['Devanagari'],
  ru: ['Cyrillic'],
  tg: ['Cyrillic'],
  th: ['Thai'],
  uk: ['Cyrillic'],
  ur: ['Arabic'],
  zh: ['Han'],
  'zh-tw': ['Han'],
};

/** Words that a language spells as English does. */
const SPELLED_AS_IN_ENGLISH: Partial<Record<PrintLanguage, readonly string[]>> = {
  de: ['Online', 'Name'],
  es: ['TOTAL', 'Total', 'Total:', 'Subtotal', 'No'],
  fil: ['Subtotal', 'Online', 'Menu', 'Cash'],
  fr: ['TOTAL', 'Total', 'Total:', 'Type', 'Date', 'Date:', 'Taxes', 'Table: {name}'],
  id: ['TOTAL', 'Total', 'Total:', 'Subtotal'],
  it: ['Online', 'No'],
  nl: ['Online'],
  pt: ['TOTAL', 'Total', 'Total:', 'Subtotal', 'Online'],
};

const PLACEHOLDER = /\{\w*\}/g;
const NAMES_CODES_AND_UNITS = /\b(?:Mirel|Pellic|HSN|SKU|KDS|USB|ID|[XZx]|k?g|m?l|L)\b/g;

const placeholdersOf = (text: string) => (text.match(PLACEHOLDER) ?? []).sort().join();
/** The letters of a text that a translator had to choose. */
const lettersOf = (text: string) =>
  text.replace(PLACEHOLDER, ' ').replace(NAMES_CODES_AND_UNITS, '').match(/\p{L}/gu) ?? [];

describe.each(PRINT_LABEL_LANGUAGES)('the %s labels', (language) => {
  const label = (id: PrintConceptId) => printLabel(language, id);
  const idsWhere = (isWrong: (text: string, english: string) => boolean) =>
    PRINT_CONCEPT_IDS.filter((id) => isWrong(label(id), printLabel('en', id)));

  it('are single trimmed lines with the placeholders and final colons of English', () => {
    expect(idsWhere((text) => text === '' || text !== text.trim() || /\p{Cc}/u.test(text))).toEqual([]);
    expect(idsWhere((text, english) => placeholdersOf(text) !== placeholdersOf(english))).toEqual([]);
    expect(idsWhere((text, english) => text.endsWith(':') !== english.endsWith(':'))).toEqual([]);
  });

  it('are written in the script and direction of the language', () => {
    const scripts = SCRIPTS[language] ?? ['Latin'];
    const ownLetter = new RegExp(scripts.map((script) => `\\p{Script_Extensions=${script}}`).join('|'), 'u');
    expect(idsWhere((text) => lettersOf(text).some((letter) => !ownLetter.test(letter)))).toEqual([]);
    expect(detectPrintLanguageDirection(language)).toBe(['fa', 'ar', 'ur'].includes(language) ? 'rtl' : 'ltr');
  });

  it('fit the receipt columns and give workbook sheets distinct, legal names', () => {
    expect(displayCellWidth(label('receipt.qty'))).toBeLessThanOrEqual(4);
    expect(displayCellWidth(label('receipt.amount'))).toBeLessThanOrEqual(9);
    const sheetNames = PRINT_CONCEPT_IDS.filter((id) => id.startsWith('print.report.section')).map(label);
    expect(new Set(sheetNames.map((name) => name.toLowerCase())).size).toBe(sheetNames.length);
    expect(sheetNames.filter((name) => name.length > 31 || /^'|'$|[[\]:*?/\\]/.test(name))).toEqual([]);
  });

  if (language === 'en') return;

  it('are not copies of English', () => {
    const shared = SPELLED_AS_IN_ENGLISH[language] ?? [];
    expect(
      idsWhere((text, english) => text === english && lettersOf(text).length > 0 && !shared.includes(text)),
    ).toEqual([]);
  });
});

it('gives each language a table of its own', () => {
  const tables = PRINT_LABEL_LANGUAGES.map((language) =>
    PRINT_CONCEPT_IDS.map((id) => printLabel(language, id)).join(),
  );
  expect(new Set(tables).size).toBe(PRINT_LABEL_LANGUAGES.length);
});

it.each([
  ['tr', 'print.report.truncated', '{total} satırdan {shown} tanesi gösteriliyor'],
  ['ru', 'dashboard.billsCount', 'Счетов: {count}'],
  ['de', 'print.zReport.paymentCount', '{count}-mal'],
  ['de', 'pos.tableLabel', 'Tisch: {name}'],
] as const)('puts the placeholders of %s %s where its grammar needs them', (language, id, text) => {
  expect(printLabel(language, id)).toBe(text);
});
