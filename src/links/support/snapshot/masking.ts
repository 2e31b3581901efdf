import { stripPhoneDigits } from '../../../rules/customers/phones.ts';

const DESCRIPTION_LIMIT = 120;
const MIN_PHONE_DIGITS = 7;

/** Free text without e-mail addresses and phone numbers. It is masked before it is cut, or half a number could remain. */
export function maskContacts(value: unknown): string | null {
  if (typeof value !== 'string' || !value.trim()) return null;
  const masked = value
    .replace(/(?<![^\s@])[^\s@]+@[^\s@]+\.[^\s@]+/g, '[почта скрыта]')
    .replace(/\+?\d[\d\s().-]{5,}\d/g, (run) =>
      stripPhoneDigits(run).length >= MIN_PHONE_DIGITS ? '[номер скрыт]' : run,
    );
  return masked.length > DESCRIPTION_LIMIT ? masked.slice(0, DESCRIPTION_LIMIT).replace(/\S*$/, '…') : masked;
}
