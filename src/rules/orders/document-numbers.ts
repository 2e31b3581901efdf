/** A number that ends in more digits than this came from elsewhere. Raising a counter to it could cause an overflow. */
export const MAX_COUNTER_DIGITS = 9;

/** Letters and digits only, so that a hyphen in a number is always a separator. An empty prefix stays empty. */
export function sanitizedNumberPrefix(value: string | null, fallback: string): string {
  return (value ?? fallback).replace(/[^A-Za-z0-9]/g, '');
}

/** A series that restarts repeats its counter, so its numbers must carry the date. */
export function orderNumberIncludesDate(includeDate: boolean, resetDaily: boolean): boolean {
  return includeDate || resetDaily;
}

export function invoiceNumberIncludesPeriod(includePeriod: boolean, resetPeriod: string): boolean {
  return includePeriod || resetPeriod !== 'never';
}

/** The period of a bill number for a business date stamp, "YYYYMMDD". */
export function invoicePeriodSegment(period: string, stamp: string, startMonth: number, startDay: number): string {
  if (period === 'monthly') return stamp.slice(0, 6);
  if (period === 'financial_year') return financialYearSegment(stamp, startMonth, startDay);
  return stamp;
}

/** Days are compared as numbers only, so a year that starts on 31 February starts on 1 March. */
function financialYearSegment(stamp: string, startMonth: number, startDay: number): string {
  const year = Number(stamp.slice(0, 4));
  const month = Number(stamp.slice(4, 6));
  const day = Number(stamp.slice(6, 8));
  const hasBegun = month > startMonth || (month === startMonth && day >= startDay);
  const startYear = hasBegun ? year : year - 1;
  return `FY${startYear}-${String((startYear + 1) % 100).padStart(2, '0')}`;
}
