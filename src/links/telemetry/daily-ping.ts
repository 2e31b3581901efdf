import { getSettingValue } from '../../db/settings/settings-store.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';

export const DAILY_PING_MIN_GAP_MS = DAY_MS;

/** Whether a day has passed since the time in this setting. A missing or unreadable time counts as long ago. */
export function isDailyPingDue(lastPingSetting: string): boolean {
  const elapsedMs = Date.now() - parseDbTimestamp(getSettingValue(lastPingSetting)).getTime();
  return Number.isNaN(elapsedMs) || elapsedMs >= DAILY_PING_MIN_GAP_MS;
}
