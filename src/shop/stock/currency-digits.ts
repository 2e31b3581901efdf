import { getSettingValue } from '../../db/settings/settings-store.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { RegionalNotConfiguredError } from '../../rules/regional/regional-snapshot.ts';
import { getTenantCurrency } from '../settings/regional.ts';

/** The decimals to which costs are rounded. Unlike prices, costs can be entered before the store has a country. */
export function resolveDbCurrencyFractionDigits(): number {
  try {
    return getCurrencyFractionDigits(getTenantCurrency());
  } catch (error) {
    if (!(error instanceof RegionalNotConfiguredError)) throw error;
    return getCurrencyFractionDigits(getSettingValue('currency') || null);
  }
}
