import { parseJson } from '../../rules/fields.ts';
import { isGeneratedPrintLanguage } from './catalogue.ts';
import {
  defaultPrintLanguagePolicy,
  type PolicyResult,
  type PrintLanguagePolicy,
  parseKotLanguagePolicy,
  parsePrintLanguagePolicy,
} from './language-policy.ts';

export const BILL_LANGUAGE_POLICY_KEY = 'bill_language_policy';
export const KOT_LANGUAGE_POLICY_KEY = 'kot_language_policy';
export const Z_REPORT_LANGUAGE_POLICY_KEY = 'z_report_language_policy';

export const LANGUAGE_POLICY_SETTING_KEYS: ReadonlySet<string> = new Set([
  BILL_LANGUAGE_POLICY_KEY,
  KOT_LANGUAGE_POLICY_KEY,
  Z_REPORT_LANGUAGE_POLICY_KEY,
]);

const CATALOGUE_FACTS = { isSelectableLanguage: isGeneratedPrintLanguage };

export function defaultLanguagePolicySettingJson(): string {
  return JSON.stringify(defaultPrintLanguagePolicy());
}

/** Validates a policy that a client sent, as a value or as JSON text, and gives the text to store for it. */
export function validateLanguagePolicySetting(
  key: string,
  value: unknown,
): { readonly ok: true; readonly stored: string } | { readonly ok: false; readonly error: string } {
  let decoded = value;
  while (typeof decoded === 'string') {
    decoded = parseJson(decoded);
    if (decoded === undefined) return { ok: false, error: `${key} must be valid policy JSON` };
  }
  if (!LANGUAGE_POLICY_SETTING_KEYS.has(key)) return { ok: false, error: `${key} is not a language policy key` };
  const result = parsePolicy(key, decoded);
  return result.ok
    ? { ok: true, stored: JSON.stringify(result.policy) }
    : { ok: false, error: `Invalid ${key}: ${result.error}` };
}

/** A policy that is unset or no longer valid is the default as a whole: a bad setting must not stop the printing. */
export function parseStoredLanguagePolicy(key: string, stored: string | null | undefined): PrintLanguagePolicy {
  const result = parsePolicy(key, parseJson(stored));
  return result.ok ? result.policy : defaultPrintLanguagePolicy();
}

function parsePolicy(key: string, raw: unknown): PolicyResult {
  const parse = key === KOT_LANGUAGE_POLICY_KEY ? parseKotLanguagePolicy : parsePrintLanguagePolicy;
  return parse(raw, CATALOGUE_FACTS);
}
