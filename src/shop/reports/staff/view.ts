import { currentBusinessDate } from '../../../db/settings/business-day.ts';
import { sql } from '../../../db/sql.ts';
import type { Fields } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import { type Bounds, boundsOf, type DateRange, fromToRange, periodDayCount, strictDate } from '../report-dates.ts';

const MAX_DAYS = 366;

/** The name is null when the id names no user. */
export interface Person {
  user_id: string | null;
  name: string | null;
}

/** The days and the people that the staff page looks at. */
export interface StaffView {
  readonly range: DateRange;
  readonly bounds: Bounds;
  readonly today: string;
  /** Null for the whole team. */
  readonly userId: string | null;
  /** Whether a record that names these people belongs to the view. */
  includes(...people: (string | null)[]): boolean;
  person(id: string | null): Person;
}

/** The range never ends after today. */
export function readStaffView(query: Fields): StaffView {
  const today = currentBusinessDate();
  const from = strictDate(query.from, 'from and to');
  const to = strictDate(query.to, 'from and to');
  const endDate = to && to < today ? to : today;
  const range = fromToRange(from ?? endDate, endDate);
  if (periodDayCount(range) > MAX_DAYS) refuse(400, `range must not exceed ${MAX_DAYS} days`);

  const userId = (typeof query.user_id === 'string' && query.user_id) || null;
  const users = sql<{ id: string; name: string }>('SELECT id, name FROM users').all();
  const names = new Map<string | null, string>(users.map(({ id, name }) => [id, name]));
  return {
    range,
    bounds: boundsOf(range),
    today,
    userId,
    includes: (...people) => userId === null || people.includes(userId),
    person: (id) => ({ user_id: id, name: names.get(id) ?? null }),
  };
}
