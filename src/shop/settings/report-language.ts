import { getSettingValue } from '../../db/settings/settings-store.ts';
import type { PrintLanguage } from '../../print/labels/catalogue.ts';
import { resolveReceiptLanguages } from '../../print/labels/language-policy.ts';
import { parseStoredLanguagePolicy, Z_REPORT_LANGUAGE_POLICY_KEY } from '../../print/labels/language-settings.ts';
import { printLanguageOfTag } from '../../print/labels/report-labels.ts';

/** The language of a report or export: the requested one, else the Z report's, else the store's, else English. */
export function resolveReportLanguage(requested?: unknown): PrintLanguage {
  return printLanguageOfTag(requested) ?? zReportLanguage() ?? 'en';
}

function zReportLanguage(): PrintLanguage | undefined {
  const policy = parseStoredLanguagePolicy(Z_REPORT_LANGUAGE_POLICY_KEY, getSettingValue(Z_REPORT_LANGUAGE_POLICY_KEY));
  const [primary] = resolveReceiptLanguages(policy, getSettingValue('language') ?? '');
  return printLanguageOfTag(primary);
}
