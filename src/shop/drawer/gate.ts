/** The checks before cash is recorded. Call them in the same step as the write, so that the result is still true. */

import type { CashSessionRow } from '../../db/rows/cash.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { isSettingTrue } from '../../db/settings/settings-store.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { isOneOf, toNumber } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { assertDayOpen } from './movement-store.ts';
import { NO_CASH_SESSION_ID } from './records.ts';

const CASH_HANDOVER_SETTING_KEY = 'cash_handover_at_close';
const BUILT_IN_METHODS = ['cash', 'card', 'wallet'];

interface Tender {
  readonly method?: unknown;
  readonly payment_method_id?: unknown;
}

export function getOpenSession(): CashSessionRow | undefined {
  return sql<CashSessionRow>("SELECT * FROM cash_sessions WHERE status = 'open'").get();
}

/** What a payment line, refund or movement recorded now is stamped with. */
export function openSessionId(): number {
  return getOpenSession()?.id ?? NO_CASH_SESSION_ID;
}

/** A configured method named "Cash" is cash too, so that it offers no way around the gate. */
export function isCashTender({ method, payment_method_id }: Tender): boolean {
  if (typeof method !== 'string') return false;
  if (isOneOf(BUILT_IN_METHODS, method)) return method === 'cash';
  const active = 'SELECT name FROM payment_methods WHERE is_active = 1';
  const name =
    method === 'custom'
      ? sqlValue<string>(`${active} AND id = ?`).get(toNumber(payment_method_id))
      : sqlValue<string>(`${active} AND name = ? COLLATE NOCASE`).get(method);
  return name?.toLowerCase() === 'cash';
}

export function requireOpenSessionForCash(): void {
  if (isSettingTrue('require_open_shift') && !getOpenSession()) {
    throw new Refusal(
      409,
      'No open shift: open a shift before taking cash',
      {},
      { displayCode: 'cash_session_required' },
    );
  }
}

/** Cash taken after the day close would appear in no Z report. Other tenders are never held back. */
export function requireOpenSessionForCashTender(payments: readonly Tender[]): void {
  if (!payments.some(isCashTender)) return;
  assertDayOpen(currentBusinessDate());
  requireOpenSessionForCash();
}

/** With `handover_at_close`, closing a shift moves the cash above its float to the safe. */
export function cashDrawerPolicy(): { handover_at_close: boolean } {
  return { handover_at_close: isSettingTrue(CASH_HANDOVER_SETTING_KEY) };
}
