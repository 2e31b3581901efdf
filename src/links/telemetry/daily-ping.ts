import { getSettingValue } from '../../db/settings/settings-store.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';

export const DAILY_PING_MIN_GAP_MS = DAY_MS;

/** Whether a day has passed since the time in this setting. One that is missing, unreadable or yet to come is ignored. */
export function isDailyPingDue(lastPingSetting: string): boolean {
  const elapsedMs = Date.now() - parseDbTimestamp(getSettingValue(lastPingSetting)).getTime();
  return !(elapsedMs >= 0 && elapsedMs < DAILY_PING_MIN_GAP_MS);
}
