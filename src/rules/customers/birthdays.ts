import { isValidBusinessDate } from '../business-date.ts';

const EARLIEST_BIRTH_YEAR = 1900;

/** A real date, "YYYY-MM-DD", from 1900 up to the UTC date of `today`. */
export function isPossibleBirthday(text: string, today: number): boolean {
  if (!isValidBusinessDate(text)) return false;
  const midnight = new Date(text);
  return midnight.getTime() <= today && midnight.getUTCFullYear() >= EARLIEST_BIRTH_YEAR;
}
