import { describe, expect, it } from 'vitest';
import { isGeneratedPrintLanguage, PRINT_LABEL_LANGUAGES, printLabel } from './catalogue.ts';
import { PRINT_CONCEPT_IDS } from './concepts.ts';
import { detectPrintLanguageDirection } from './direction.ts';
import { fillPlaceholders } from './placeholders.ts';

describe('label catalogue', () => {
  it('has 283 concepts and 33 languages', () => {
    expect(PRINT_CONCEPT_IDS).toHaveLength(283);
    expect(new Set(PRINT_LABEL_LANGUAGES).size).toBe(33);
    expect(isGeneratedPrintLanguage('zh-tw')).toBe(true);
  });

  it.each(['xx', '', 'EN', 'zh-TW', 'constructor', undefined])('prints English for %j, which has no table', (code) => {
    expect(isGeneratedPrintLanguage(code)).toBe(false);
    expect(printLabel(code, 'pos.tableLabel')).toBe('Table: {name}');
    expect(detectPrintLanguageDirection(code ?? '')).toBe('ltr');
  });

  it('fills placeholders by name, with the values taken literally', () => {
    expect(fillPlaceholders('Table: {name}', { name: '$&' })).toBe('Table: $&');
    expect(fillPlaceholders('{total} / {shown} {constructor}', { shown: 0, total: '{shown}' })).toBe(
      '{shown} / 0 {constructor}',
    );
  });
});
