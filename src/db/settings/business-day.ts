import { businessDateForInstant, normalizeBusinessDayStartTime } from '../../rules/business-date.ts';
import { resolveRegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { currentConnection } from '../connection.ts';
import { getSettingValue } from './settings-store.ts';

export function tenantBusinessDayStartTime(db = currentConnection()): string {
  return normalizeBusinessDayStartTime(getSettingValue('business_day_start_time', db));
}

/** The stored zone, else the country's. Never UTC by default: a number made near midnight would get the wrong date. */
export function requireTenantTimezone(): string {
  return resolveRegionalSnapshot({
    country: getSettingValue('country'),
    currency: getSettingValue('currency'),
    timezone: getSettingValue('timezone'),
  }).timezone;
}

/** The current business date as it appears in order and bill numbers, "YYYYMMDD". */
export function numberingBusinessDateStamp(timezone: string): string {
  const date = businessDateForInstant({ instant: Date.now(), timezone, startTime: tenantBusinessDayStartTime() });
  return date.replaceAll('-', '');
}

export function currentBusinessDate(): string {
  const timezone = requireTenantTimezone();
  return businessDateForInstant({ instant: Date.now(), timezone, startTime: tenantBusinessDayStartTime() });
}
