import { toText } from '../fields.ts';

const PASSWORD_MIN_LENGTH = 4;
const MAX_EMAIL_LENGTH = 254;

export const PASSWORD_POLICY_MESSAGE = `Password must be at least ${PASSWORD_MIN_LENGTH} characters long.`;

export function validatePassword(value: unknown): value is string {
  return typeof value === 'string' && value.length >= PASSWORD_MIN_LENGTH;
}

/** The form in which an account's address is stored and compared. */
export function normalizeEmail(value: unknown): string {
  return toText(value ?? '')
    .trim()
    .toLowerCase();
}

/** The length is tested first, because the pattern backtracks on long input. */
export function isValidEmail(email: string): boolean {
  return email.length <= MAX_EMAIL_LENGTH && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email);
}

/** A PIN as text, so that a JSON number counts as its digits. A missing one is the empty text. */
export function pinText(value: unknown): string {
  return toText(value ?? '');
}

/** The form of the override PIN and of the login PIN. */
export function isStaffPin(pin: string): boolean {
  return /^\d{4,6}$/.test(pin);
}

export function isMasterPinFormat(pin: unknown): pin is string {
  return typeof pin === 'string' && /^\d{4}$/.test(pin);
}
