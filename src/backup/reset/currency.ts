import { getDatabase } from '../../db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../db/maintenance/admission.ts';
import { getSettingValue, upsertSettings } from '../../db/settings/settings-store.ts';
import { countTableRows } from '../../db/tables.ts';
import { CodedError } from '../../rules/errors.ts';
import { resolveRegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { markPendingCurrencyReset } from '../../shop/setup/currency-reset-marker.ts';
import { captureCurrencyResetMenu, restoreCurrencyResetMenu } from './kept-menu.ts';
import { type ResetResult, resetDatabaseWithBackupUnlocked } from './reset.ts';

/** What a change of currency would erase or set to zero. */
export function getCurrencyResetImpact() {
  const count = (table: string) => countTableRows(getDatabase(), table);
  return {
    currentCurrency: getSettingValue('currency') ?? '',
    invoices: count('bills'),
    orders: count('orders'),
    refunds: count('refunds'),
    customers: count('customers'),
    products: count('products'),
    addons: count('addons'),
  };
}

/** All recorded money is in the old currency, so the shop starts afresh, with its menu and its region. */
export function resetDatabaseForCurrencyChange(
  target: string,
  expectedCurrent: string,
  signal?: AbortSignal,
): Promise<ResetResult> {
  return withDatabaseMaintenanceLock((lockSignal) => {
    const current = getSettingValue('currency');
    if (current !== expectedCurrent || current === target) {
      throw new CodedError('ERR_CURRENCY_CHANGED', 'Active currency changed');
    }
    const menu = captureCurrencyResetMenu(getDatabase());
    const { country, currency, currencySymbol, timezone } = resolveRegionalSnapshot({
      country: getSettingValue('country'),
      currency: target,
      timezone: getSettingValue('timezone'),
    });
    return resetDatabaseWithBackupUnlocked(lockSignal, (fresh) => {
      restoreCurrencyResetMenu(fresh, menu);
      upsertSettings({ country, currency, currency_symbol: currencySymbol, timezone });
      markPendingCurrencyReset({ country, currency, timezone });
    });
  }, signal);
}
