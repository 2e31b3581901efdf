import { getSettingValue } from '../../db/settings/settings-store.ts';
import { RegionalNotConfiguredError, type RegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { getRegionalSnapshot } from '../settings/regional.ts';
import { publishedPermissions } from './authorization.ts';

export const LOCAL_TENANT_ID = 1;

/** The one store, presented to the screens as a tenant, with what this user may do in it. */
export function buildLocalTenant(userId: string, role: string) {
  const region = regionIfConfigured();
  const setting = <T>(key: string, fallback: T) => getSettingValue(key) || fallback;
  return {
    id: LOCAL_TENANT_ID,
    business_name: setting('business_name', 'Store'),
    slug: 'local',
    database_name: 'local',
    business_type: setting('business_type', 'restaurant'),
    country: region?.country ?? '',
    currency: region?.currency ?? '',
    currency_symbol: region?.currencySymbol ?? '',
    currency_position: region?.currencyPosition ?? 'prefix',
    currency_fraction_digits: region?.currencyFractionDigits ?? 2,
    decimal_separator: region?.decimalSeparator ?? '.',
    group_separator: region?.groupSeparator ?? ',',
    timezone: region?.timezone ?? setting('timezone', ''),
    business_day_start_time: setting('business_day_start_time', '00:00'),
    language: setting('language', 'en'),
    bill_language_policy: setting('bill_language_policy', null),
    kot_language_policy: setting('kot_language_policy', null),
    service_model: setting('service_model', 'finedine'),
    currency_display: region?.preferences.currencyDisplay ?? setting('currency_display', 'rial'),
    number_digits: region?.preferences.digits ?? setting('number_digits', 'locale'),
    calendar: region?.preferences.calendar ?? setting('calendar', 'locale'),
    plan: 'desktop',
    status: 'active',
    role,
    ...publishedPermissions(userId),
  };
}

/** Staff must be able to sign in to a store without a country, or nobody could give it one. */
function regionIfConfigured(): RegionalSnapshot | undefined {
  try {
    return getRegionalSnapshot();
  } catch (error) {
    if (error instanceof RegionalNotConfiguredError) return undefined;
    throw error;
  }
}
