import { describe, expect, it } from 'vitest';
import { resolveKotLanguage, resolveReceiptLanguages } from './language-policy.ts';
import {
  BILL_LANGUAGE_POLICY_KEY as BILL,
  defaultLanguagePolicySettingJson,
  KOT_LANGUAGE_POLICY_KEY as KOT,
  parseStoredLanguagePolicy,
  validateLanguagePolicySetting,
} from './language-settings.ts';

const DEFAULT = '{"primary":{"mode":"inherit"},"additional":[]}';
const ARABIC_ENGLISH = '{"primary":{"mode":"fixed","language":"ar"},"additional":["en"]}';
const inherit = { mode: 'inherit' };
const fixed = (language: unknown) => ({ mode: 'fixed', language });

describe('print language policies', () => {
  it.each([
    [{ primary: { mode: 'inherit', language: 'fr' } }, DEFAULT],
    [{ additional: ['en'], primary: { language: 'ar', mode: 'fixed', note: 1 } }, ARABIC_ENGLISH],
    [JSON.stringify(ARABIC_ENGLISH), ARABIC_ENGLISH],
  ])('stores %j in one form', (value, stored) => {
    expect(validateLanguagePolicySetting(BILL, value)).toEqual({ ok: true, stored });
  });

  it.each([
    [undefined, 'policy must be a JSON object'],
    ['null', 'policy must be a JSON object'],
    [{ other: 1 }, 'unknown policy key "other"'],
    [{}, 'policy.primary is required'],
    [{ primary: null }, 'policy.primary must be an object'],
    [{ primary: [] }, 'policy.primary.mode must be "inherit" or "fixed"'],
    [{ primary: fixed('') }, 'policy.primary.language must be a non-empty string when mode is "fixed"'],
    [{ primary: fixed('AR') }, 'policy.primary.language "AR" is not a registered selectable language'],
    [{ primary: inherit, additional: null }, 'policy.additional must be an array'],
    [{ primary: inherit, additional: [1, 2] }, 'policy.additional supports at most 1 entry in v1'],
    [{ primary: inherit, additional: [1] }, 'policy.additional entries must be non-empty strings'],
    [{ primary: inherit, additional: ['xx'] }, 'policy.additional entry "xx" is not a registered selectable language'],
    [{ primary: fixed('ar'), additional: ['ar'] }, 'policy.additional duplicates the fixed primary "ar"'],
  ])('refuses %j', (value, error) => {
    expect(validateLanguagePolicySetting(BILL, value)).toEqual({ ok: false, error: `Invalid ${BILL}: ${error}` });
  });

  it.each([
    [KOT, ARABIC_ENGLISH, 'Invalid kot_language_policy: policy.additional supports at most 0 entries in v1'],
    ['language', 'en', 'language must be valid policy JSON'],
    ['language', DEFAULT, 'language is not a language policy key'],
  ])('refuses under %s the text %s', (key, value, error) => {
    expect(validateLanguagePolicySetting(key, value)).toEqual({ ok: false, error });
  });

  it.each([null, '', '{', JSON.stringify(ARABIC_ENGLISH), ARABIC_ENGLISH])(
    'reads the stored kitchen policy %j as the default',
    (stored) => {
      const policy = parseStoredLanguagePolicy(KOT, stored);
      expect(JSON.stringify(policy)).toBe(defaultLanguagePolicySettingJson());
      expect(resolveKotLanguage(policy, 'de')).toBe('de');
    },
  );

  it('prints a second language only when it differs from the first', () => {
    const plusEnglish = parseStoredLanguagePolicy(BILL, JSON.stringify({ primary: inherit, additional: ['en'] }));
    expect(resolveReceiptLanguages(plusEnglish, 'en')).toEqual(['en']);
    expect(resolveReceiptLanguages(plusEnglish, 'en-US')).toEqual(['en-US', 'en']);
    expect(resolveReceiptLanguages(parseStoredLanguagePolicy(BILL, ARABIC_ENGLISH), 'de')).toEqual(['ar', 'en']);
  });
});
