/** A customer's card number is digits only, so that a scanner types the same characters under any keyboard layout. */

const CUSTOMER_CODE_PREFIX = '99';
const RANDOM_DIGITS = 7;
const CARD_NUMBER = new RegExp(`^${CUSTOMER_CODE_PREFIX}\\d{${RANDOM_DIGITS + 1}}$`);

/** How many different card numbers there are. */
export const CARD_NUMBER_COUNT = 10 ** RANDOM_DIGITS;

/** The card number for a whole number below `CARD_NUMBER_COUNT`. */
export function cardNumberOf(draw: number): string {
  const payload = CUSTOMER_CODE_PREFIX + String(draw).padStart(RANDOM_DIGITS, '0');
  return payload + luhnCheckDigit(payload);
}

/** The compact form of a typed or scanned card number; null for anything that is not one. */
export function normalizeCustomerCode(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const code = raw.replace(/[\s-]/g, '');
  return CARD_NUMBER.test(code) && code.endsWith(luhnCheckDigit(code.slice(0, -1))) ? code : null;
}

/** As it is printed: "99 1234 5676". */
export function formatCardCode(code: string): string {
  return `${code.slice(0, 2)} ${code.slice(2, 6)} ${code.slice(6)}`;
}

function luhnCheckDigit(payload: string): string {
  const sum = [...payload].reverse().reduce((total, digit, position) => {
    const value = Number(digit) * (position % 2 === 0 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return String((10 - (sum % 10)) % 10);
}
