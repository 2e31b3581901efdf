import type { CashSessionRow } from '../../src/db/rows/cash.ts';
import { currentBusinessDate } from '../../src/db/settings/business-day.ts';
import { activeOpeningFloatCents } from '../../src/shop/drawer/movement-store.ts';
import type { Client, Json } from './client.ts';

type Changes = Record<string, unknown>;

export function openShift(staff: Client, floatCents = 0, changes: Changes = {}): Promise<CashSessionRow> {
  return staff.post('/api/cash-sessions/open', { opening_float_cents: floatCents, ...changes }).ok();
}

/** Closes the open shift, with exactly the expected cash unless a count is given. Gives the close's result. */
export async function closeShift(staff: Client, countedCents?: number, changes: Changes = {}): Promise<Json> {
  const shift = await staff.get('/api/cash-sessions/current').ok();
  const counted_cash_cents = countedCents ?? Math.max(0, shift.expected_cash_cents);
  const count = { counted_cash_cents, confirm_shortage: true, ...changes };
  return staff.post(`/api/cash-sessions/${shift.id}/close`, count).ok();
}

/** Closes today, or the given `business_date`, with the float that is on record. Gives the Z report. */
export async function closeDay(
  owner: Client,
  countedCents = 0,
  { business_date = currentBusinessDate(), ...changes }: Changes & { business_date?: string } = {},
): Promise<Json> {
  const opening_float_cents = activeOpeningFloatCents(business_date) ?? 0;
  const count = { business_date, opening_float_cents, counted_cash_cents: countedCents, ...changes };
  return (await owner.post('/api/cash-closures', count).ok()).zReport;
}
