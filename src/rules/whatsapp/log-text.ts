import { stripPhoneDigits } from '../customers/phones.ts';
import { errorMessage } from '../errors.ts';

const MAX_LOG_TEXT_LENGTH = 240;
const SHOWN_DIGITS = 4;

const LINK = /https?:\/\/\S*/gi;
const PHONE_LIKE = /(?<!\d)\+?\d(?:[ ().-]*\d){6,14}(?!\d)/g;
/** A name may be the end of a longer word, which also covers "access_token" and "apiKey". */
const CREDENTIAL =
  /((?:token|secret|password|auth|authorization|credential|key)["']?\s*[:=]\s*)(?:Bearer\s+)?(?:"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|[^\s,}]+)/gi;

export function maskPhone(phone: string | null | undefined): string | null {
  if (!phone) return null;
  const digits = stripPhoneDigits(phone);
  if (digits.length <= SHOWN_DIGITS) return '[redacted-number]';
  return `+${digits.slice(-SHOWN_DIGITS).padStart(digits.length, '*')}`;
}

/** An error's message, or any other value, without its links, phone numbers and credentials. */
export function sanitizeLogText(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  return errorMessage(value)
    .replace(LINK, '[redacted-url]')
    .replace(PHONE_LIKE, '[redacted-number]')
    .replace(CREDENTIAL, '$1[redacted]')
    .slice(0, MAX_LOG_TEXT_LENGTH);
}
