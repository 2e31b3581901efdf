import { fieldsOf, isList, isRecord } from '../../rules/fields.ts';

/** No receipt or Z report is labelled in more languages than this. */
const MAX_RECEIPT_LANGUAGES = 2;

/** "inherit" stands for the store's own language. */
type PrimarySelection = { readonly mode: 'inherit' } | { readonly mode: 'fixed'; readonly language: string };

/** The languages in which one kind of document is labelled. Its JSON, keys in this order, is its stored form. */
export interface PrintLanguagePolicy {
  readonly primary: PrimarySelection;
  readonly additional: readonly string[];
}

interface LanguageFacts {
  isSelectableLanguage(code: string): boolean;
}

export type PolicyResult =
  { readonly ok: true; readonly policy: PrintLanguagePolicy } | { readonly ok: false; readonly error: string };

export function defaultPrintLanguagePolicy(): PrintLanguagePolicy {
  return { primary: { mode: 'inherit' }, additional: [] };
}

/** The policy of receipts and Z reports. */
export function parsePrintLanguagePolicy(raw: unknown, facts: LanguageFacts): PolicyResult {
  return resultOf(readPolicy(raw, MAX_RECEIPT_LANGUAGES - 1, facts));
}

/** The policy of kitchen tickets, which have one language. */
export function parseKotLanguagePolicy(raw: unknown, facts: LanguageFacts): PolicyResult {
  return resultOf(readPolicy(raw, 0, facts));
}

function resolvePrimaryLanguage(primary: PrimarySelection, storeLanguage: string): string {
  return primary.mode === 'fixed' ? primary.language : storeLanguage;
}

export function resolveReceiptLanguages(
  policy: PrintLanguagePolicy,
  storeLanguage: string,
): [string] | [string, string] {
  const primary = resolvePrimaryLanguage(policy.primary, storeLanguage);
  const [additional] = policy.additional;
  return additional === undefined || additional === primary ? [primary] : [primary, additional];
}

export function resolveKotLanguage(policy: PrintLanguagePolicy, storeLanguage: string): string {
  return resolvePrimaryLanguage(policy.primary, storeLanguage);
}

/** The error message for the first problem that was found. */
type Fault = string;

function resultOf(policy: PrintLanguagePolicy | Fault): PolicyResult {
  return typeof policy === 'string' ? { ok: false, error: policy } : { ok: true, policy };
}

function readPolicy(raw: unknown, maxAdditional: number, facts: LanguageFacts): PrintLanguagePolicy | Fault {
  if (!isRecord(raw)) return 'policy must be a JSON object';
  const unknownKey = Object.keys(raw).find((key) => key !== 'primary' && key !== 'additional');
  if (unknownKey !== undefined) return `unknown policy key "${unknownKey}"`;

  const primary = readPrimary(raw.primary, facts);
  if (typeof primary === 'string') return primary;
  const additional = readAdditional(raw.additional, maxAdditional, facts);
  if (typeof additional === 'string') return additional;
  if (primary.mode === 'fixed' && additional.includes(primary.language)) {
    return `policy.additional duplicates the fixed primary "${primary.language}"`;
  }
  return { primary, additional };
}

function readPrimary(raw: unknown, facts: LanguageFacts): PrimarySelection | Fault {
  if (raw === undefined) return 'policy.primary is required';
  if (typeof raw !== 'object' || raw === null) return 'policy.primary must be an object';
  const { mode, language } = fieldsOf(raw);
  if (mode === 'inherit') return { mode };
  if (mode !== 'fixed') return 'policy.primary.mode must be "inherit" or "fixed"';
  if (typeof language !== 'string' || language === '') {
    return 'policy.primary.language must be a non-empty string when mode is "fixed"';
  }
  if (!facts.isSelectableLanguage(language)) {
    return `policy.primary.language "${language}" is not a registered selectable language`;
  }
  return { mode, language };
}

function readAdditional(raw: unknown, most: number, facts: LanguageFacts): string[] | Fault {
  if (raw === undefined) return [];
  if (!isList(raw)) return 'policy.additional must be an array';
  if (raw.length > most) return `policy.additional supports at most ${most} ${most === 1 ? 'entry' : 'entries'} in v1`;
  const languages: string[] = [];
  for (const entry of raw) {
    if (typeof entry !== 'string' || entry === '') return 'policy.additional entries must be non-empty strings';
    if (!facts.isSelectableLanguage(entry)) {
      return `policy.additional entry "${entry}" is not a registered selectable language`;
    }
    languages.push(entry);
  }
  return languages;
}
