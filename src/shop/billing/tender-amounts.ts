import { type Minor, toMinor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';

/** A positive amount of money as a till sends it: plain digits, with no more decimals than the currency has. */
export function readTenderAmount(value: unknown, currency: string, label: string, displayCode?: string): Minor {
  const invalid = (detail = '') =>
    refuse(400, `${label} must be a finite number greater than zero${detail}`, {}, { displayCode });
  if (typeof value !== 'number' && typeof value !== 'string') return invalid();

  const digits = getCurrencyFractionDigits(currency);
  const parts = /^\d+(?:\.(\d+))?$/.exec(String(value).trim());
  if (!parts || (parts[1]?.length ?? 0) > digits) {
    return invalid(digits === 0 ? ' without decimals' : ` with at most ${digits} decimal places`);
  }
  const amount = toMinor(Number(parts[0]), 10 ** digits);
  return amount > 0 && Number.isSafeInteger(amount) ? amount : invalid();
}
