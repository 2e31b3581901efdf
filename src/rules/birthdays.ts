const EARLIEST_BIRTH_YEAR = 1900;

export function hasDateForm(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}

/** A real date, "YYYY-MM-DD", from 1900 up to the UTC date of `today`. */
export function isPossibleBirthday(text: string, today: number): boolean {
  if (!hasDateForm(text)) return false;
  const midnight = new Date(`${text}T00:00:00Z`);
  // The 30th of February is read as a day in March, so only a date that comes back unchanged is real.
  return (
    midnight.getTime() <= today &&
    midnight.getUTCFullYear() >= EARLIEST_BIRTH_YEAR &&
    midnight.toISOString().startsWith(text)
  );
}
