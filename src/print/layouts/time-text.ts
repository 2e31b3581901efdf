/** Stored timestamps as thermal paper shows them: in the store's locale, with Latin digits and plain blanks. */

import { parseSqlTimestamp } from '../../rules/business-date.ts';
import { dateFormatter } from '../../rules/regional/formatters.ts';
import { getSafeLatnLocale, plainBlanks } from './money-text.ts';

export interface TimeOptions {
  locale?: string;
  /** The machine's own zone when absent. */
  timezone?: string;
}

const DATE = { year: 'numeric', month: 'numeric', day: 'numeric' } as const;
const TIME = { hour: 'numeric', minute: 'numeric', second: 'numeric' } as const;

function timestampFormat(parts: Intl.DateTimeFormatOptions) {
  return (timestamp: string, { locale = '', timezone }: TimeOptions): string => {
    const instant = parseSqlTimestamp(timestamp);
    if (Number.isNaN(instant.getTime())) return String(instant);
    return plainBlanks(
      dateFormatter(getSafeLatnLocale(locale), { ...parts, timeZone: timezone || undefined }).format(instant),
    );
  };
}

export const dateText = timestampFormat(DATE);
export const timeText = timestampFormat(TIME);
export const dateTimeText = timestampFormat({ ...DATE, ...TIME });
