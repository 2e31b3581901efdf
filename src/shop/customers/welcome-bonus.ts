/**
 * The bonus is paid only once for each phone number, and only once to each customer. The audit log records the numbers.
 * A number that was imported from another programme counts as already paid.
 */
import { withTxn } from '../../db/connection.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getWelcomeBonus, isLoyaltyEnabled } from '../settings/loyalty.ts';
import { type Change, recordCustomerAudit } from './records.ts';
import { addLedgerEntry } from './wallet.ts';

const WELCOME_BONUS_DESCRIPTION = 'Welcome bonus';

/** Selects the welcome credits among the ledger's rows. */
export const IS_WELCOME_CREDIT = `type = 'credit' AND bill_id IS NULL AND description = '${WELCOME_BONUS_DESCRIPTION}'`;

const AUDITED_PHONE = "CASE WHEN json_valid(details_json) THEN json_extract(details_json, '$.phone') END";
const BONUS_ACTIONS = ['welcome_bonus', 'loyalty_import'] as const;

interface Guest {
  id: string;
  phone: string;
}

/** The audit log has no index on phones, so work on many guests reads them all once. */
export function rememberedPhones(actions: readonly (typeof BONUS_ACTIONS)[number][]): Set<string | null> {
  const phones = sqlValue<string | null>(
    `SELECT ${AUDITED_PHONE} FROM customer_audit_log WHERE action IN ${JSON_LIST}`,
  );
  return new Set(phones.all(JSON.stringify(actions)));
}

/** Runs in the transaction that creates the customer, and gives the amount credited. */
export function grantWelcomeBonus(guest: Guest, change: Change): Major {
  const bonus = isLoyaltyEnabled() ? getWelcomeBonus() : 0;
  if (bonus === 0 || welcomeBonusGiven(guest)) return 0;
  creditWelcomeBonus(guest, bonus, change);
  return bonus;
}

/** Whether or not loyalty is on or a bonus is set. */
export function countWelcomeBonusCatchUp(): number {
  return catchUpCandidates().length;
}

/** Pays the bonus to everyone who registered before there was one. */
export function grantWelcomeBonusCatchUp(actorUserId: string | null): { customers: number; amount: Major } {
  if (!isLoyaltyEnabled()) refuse(409, 'Turn loyalty on first', { code: 'LOYALTY_OFF' });
  const bonus = getWelcomeBonus() || refuse(409, 'Set a welcome bonus first', { code: 'NO_WELCOME_BONUS' });
  return withTxn(() => {
    const change = { at: now(), actorUserId };
    const guests = catchUpCandidates();
    for (const guest of guests) creditWelcomeBonus(guest, bonus, change);
    return { customers: guests.length, amount: guests.length * bonus };
  });
}

function catchUpCandidates(): Guest[] {
  const paidPhones = rememberedPhones(BONUS_ACTIONS);
  const unpaidGuests = sql<Guest>(
    `SELECT id, phone FROM customers c
     WHERE is_active = 1 AND id IS NOT NULL AND phone != ''
       AND NOT EXISTS (SELECT 1 FROM loyalty_ledger WHERE customer_id = c.id AND ${IS_WELCOME_CREDIT})
     ORDER BY rowid`,
  ).all();
  return unpaidGuests.filter(({ phone }) => !paidPhones.has(phone) && paidPhones.add(phone));
}

function welcomeBonusGiven({ id, phone }: Guest): boolean {
  const given = sqlValue<1>(
    `SELECT 1 FROM loyalty_ledger WHERE customer_id = ? AND ${IS_WELCOME_CREDIT}
     UNION ALL SELECT 1 FROM customer_audit_log WHERE action IN ${JSON_LIST} AND ${AUDITED_PHONE} = ?`,
  );
  return given.get(id, JSON.stringify(BONUS_ACTIONS), phone) !== undefined;
}

function creditWelcomeBonus({ id, phone }: Guest, amount: Major, change: Change): void {
  addLedgerEntry(
    { customer_id: id, bill_id: null, type: 'credit', amount, description: WELCOME_BONUS_DESCRIPTION },
    change.at,
  );
  recordCustomerAudit(id, 'welcome_bonus', { phone, amount }, change);
}
