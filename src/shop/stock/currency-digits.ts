import { getSettingValue } from '../../db/settings-store.ts';
import { getCurrencyFractionDigits } from '../../rules/currencies.ts';
import { RegionalNotConfiguredError } from '../../rules/regional-snapshot.ts';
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
