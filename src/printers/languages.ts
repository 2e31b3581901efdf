/** The languages in which the shop's documents print. */
import { getSettingValue, settingOr } from '../db/settings/settings-store.ts';
import { resolveKotLanguage, resolveReceiptLanguages } from '../print/labels/language-policy.ts';
import {
  BILL_LANGUAGE_POLICY_KEY,
  KOT_LANGUAGE_POLICY_KEY,
  parseStoredLanguagePolicy,
} from '../print/labels/language-settings.ts';

const storedPolicy = (key: string) => parseStoredLanguagePolicy(key, getSettingValue(key));

export function tenantLanguage(): string {
  return settingOr('language', 'en');
}

export function resolveTenantKotLanguage(): string {
  return resolveKotLanguage(storedPolicy(KOT_LANGUAGE_POLICY_KEY), tenantLanguage());
}

/** `policyKey` may name the Z report's policy, which has the same form. */
export function resolveTenantReceiptLanguages(policyKey = BILL_LANGUAGE_POLICY_KEY): {
  primary: string;
  additional?: string;
} {
  const [primary, additional] = resolveReceiptLanguages(storedPolicy(policyKey), tenantLanguage());
  return { primary, additional };
}
