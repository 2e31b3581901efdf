/** Two fields are worth money: the birthday decides who gets a gift, and the discount comes off every check. */
import type { CustomerRow } from '../../db/rows/customers.ts';
import { isPossibleBirthday } from '../../rules/customers/birthdays.ts';
import { type Fields, toNumber, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../identity/authorization.ts';
import { type Change, recordCustomerAudit } from './records.ts';

export type GuardedFields = Pick<CustomerRow, 'birthday' | 'personal_discount_percent'>;

export const NO_GUARDED_FIELDS: GuardedFields = { birthday: null, personal_discount_percent: null };

/** A field that was not sent is undefined, and one that is to be cleared is null. */
export function readGuardedFields(fields: Fields): Partial<GuardedFields> {
  return {
    birthday: parseBirthday(fields.birthday),
    personal_discount_percent: parsePersonalDiscount(fields.personal_discount_percent),
  };
}

function parseBirthday(value: unknown): string | null | undefined {
  if (value === undefined || value === null) return value;
  const text = typeof value === 'string' ? value.trim() : undefined;
  if (text === '') return null;
  return text && isPossibleBirthday(text, Date.now()) ? text : refuse(400, 'Birthday must be a past date (YYYY-MM-DD)');
}

function parsePersonalDiscount(value: unknown): number | null | undefined {
  if (value === undefined) return undefined;
  if (value === null || value === '' || value === 0 || value === '0') return null;
  const percent = toNumber(toText(value).replace(',', '.'));
  if (percent > 0 && percent <= 100) return Math.round(percent * 100) / 100;
  refuse(400, 'Personal discount must be a percent above 0 and at most 100', { code: 'PERSONAL_DISCOUNT_INVALID' });
}

/** The values to store. Anyone may fill in a missing birthday; every other change needs a manager's rights. */
export function permitGuardedFields(saved: GuardedFields, sent: Partial<GuardedFields>, userId: string): GuardedFields {
  const { birthday = saved.birthday, personal_discount_percent = saved.personal_discount_percent } = sent;
  const mayManage = () => hasPermission(userId, 'settings.manage');
  if (saved.birthday && birthday !== saved.birthday && !mayManage()) {
    refuse(403, 'Only an owner or manager can change a birthday that is already saved', {
      code: 'BIRTHDAY_CHANGE_FORBIDDEN',
    });
  }
  if (personal_discount_percent !== saved.personal_discount_percent && !mayManage()) {
    refuse(403, 'Only an owner or manager can set a customer discount', { code: 'PERSONAL_DISCOUNT_FORBIDDEN' });
  }
  return { birthday, personal_discount_percent };
}

export function recordBirthdayChange(id: string, from: string | null, to: string | null, change: Change): void {
  if (from !== to) recordCustomerAudit(id, 'birthday_changed', { from, to }, change);
}

export function recordPersonalDiscountChange(id: string, from: number | null, to: number | null, change: Change): void {
  if (from !== to) recordCustomerAudit(id, 'personal_discount_changed', { from, to }, change);
}
