/** Business days as this store counts them: in its zone, from its start time. All refuse until a country is stored. */
import { requireTenantTimezone, tenantBusinessDayStartTime } from '../../db/settings/business-day.ts';
import { parseDbTimestamp } from '../../db/timestamps.ts';
import { type DayWindow, dayBoundsInTimezone, localDateInTimezone } from '../../rules/business-date.ts';

/** A shift belongs to the day on which it was opened, however long it runs. */
export function sessionBusinessDate(session: { readonly opened_at: string }): string {
  return localDateInTimezone(
    parseDbTimestamp(session.opened_at),
    requireTenantTimezone(),
    tenantBusinessDayStartTime(),
  );
}

/** From the start of the first business date to the end of the last. */
export function businessDayWindow(firstDate: string, lastDate = firstDate): DayWindow {
  const timezone = requireTenantTimezone();
  const startTime = tenantBusinessDayStartTime();
  const [start] = dayBoundsInTimezone(firstDate, timezone, startTime);
  const [, end] = dayBoundsInTimezone(lastDate, timezone, startTime);
  return [start, end];
}
