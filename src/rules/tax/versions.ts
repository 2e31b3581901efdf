/** The forms of the texts that identify a pack version, and their order. */

export const PACK_COUNTRY = /^(?:[A-Z]{2}|\*)$/;
export const PACK_VERSION = /^\d+\.\d+\.\d+$/;
/** An application version; what follows "-" or "+" is ignored. */
export const APPLICATION_VERSION = /^(\d+\.\d+\.\d+)(?:[-+].*)?$/;

const numericOrder = new Intl.Collator('en', { numeric: true });

/** Compares each run of digits by its value, so 1.10.0 comes after 1.9.0. */
export function compareVersions(a: string, b: string): number {
  return numericOrder.compare(a, b);
}

export function semverAtLeast(actual: string, minimum: string): boolean {
  const have = APPLICATION_VERSION.exec(actual)?.[1];
  const need = APPLICATION_VERSION.exec(minimum)?.[1];
  return have !== undefined && need !== undefined && compareVersions(have, need) >= 0;
}

export function isDateText(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}
