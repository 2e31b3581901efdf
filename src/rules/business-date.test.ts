/*
 * Pins down how a business day with a chosen local start maps to UTC and back, above all on days
 * when the clocks change. The first tables check single days and instants against fixed results.
 * The test over a whole year then checks both directions against each other. Bounds are UTC texts
 * without a zone mark, and the end of a day is exclusive.
 */
import { expect, it } from 'vitest';
import {
  addCalendarDays,
  businessDateForInstant,
  dayBoundsInTimezone,
  localDateInTimezone,
  utcDayBounds,
} from './business-date.ts';

// A start that the clock skips can move either way: 02:30 in Berlin on 31 March becomes 00:30 UTC,
// which is 01:30 before the gap, while 02:30 in New York on 10 March becomes 07:30 UTC, which is
// 03:30 after it.
it.each([
  ['Europe/Berlin', '2024-06-15', '04:00', '2024-06-15 02:00:00', '2024-06-16 02:00:00'],
  ['Europe/Berlin', '2024-03-31', '00:00', '2024-03-30 23:00:00', '2024-03-31 22:00:00'],
  ['Europe/Berlin', '2024-10-27', '00:00', '2024-10-26 22:00:00', '2024-10-27 23:00:00'],
  ['Europe/Berlin', '2024-03-31', '02:30', '2024-03-31 00:30:00', '2024-04-01 00:30:00'],
  ['Europe/Berlin', '2024-10-27', '02:30', '2024-10-27 01:30:00', '2024-10-28 01:30:00'],
  ['America/New_York', '2024-03-10', '02:30', '2024-03-10 07:30:00', '2024-03-11 06:30:00'],
  ['America/New_York', '2024-11-03', '01:30', '2024-11-03 05:30:00', '2024-11-04 06:30:00'],
  ['America/Santiago', '2024-09-08', '00:00', '2024-09-08 04:00:00', '2024-09-09 03:00:00'],
  ['Africa/Cairo', '2024-04-26', '00:00', '2024-04-25 22:00:00', '2024-04-26 21:00:00'],
  ['Asia/Kolkata', '2024-06-15', '05:00', '2024-06-14 23:30:00', '2024-06-15 23:30:00'],
  ['Nowhere/Land', '2024-06-15', '04:00', '2024-06-15 04:00:00', '2024-06-16 04:00:00'],
  ['Europe/Berlin', '2024-06-15', '14:00', '2024-06-15 12:00:00', '2024-06-16 12:00:00'],
  ['Europe/Berlin', '2024-06-15', '24:00', '2024-06-14 22:00:00', '2024-06-15 22:00:00'],
  ['UTC', '2024-02-30', '4:00', '2024-03-01 00:00:00', '2024-03-02 00:00:00'],
])('in %s the day %s starting at %s runs from %s to %s', (zone, date, startTime, start, end) => {
  // An unknown zone counts as UTC, "4:00" and "24:00" act as midnight, and 30 February rolls over
  // to 1 March.
  expect(dayBoundsInTimezone(date, zone, startTime)).toEqual([start, end]);
});

// On 3 November the clock in New York shows 01:15 twice. The first, 05:15 UTC, precedes the day's
// start at 05:30 UTC and belongs to the 2nd; the second, 06:15 UTC, belongs to the 3rd.
it.each([
  ['Europe/Berlin', '04:00', '2024-06-15T01:59:59.999Z', '2024-06-14'],
  ['Europe/Berlin', '04:00', '2024-06-15T02:00:00Z', '2024-06-15'],
  ['Europe/Berlin', '05:00', '2024-01-01T03:00:00Z', '2023-12-31'],
  ['America/New_York', '01:30', '2024-11-03T05:15:00Z', '2024-11-02'],
  ['America/New_York', '01:30', '2024-11-03T06:15:00Z', '2024-11-03'],
  ['Europe/Berlin', '02:30', '2024-10-27T00:45:00Z', '2024-10-26'],
  ['Europe/Berlin', '02:30', '2024-10-27T01:30:00Z', '2024-10-27'],
  ['America/New_York', '02:30', '2024-03-10T07:10:00Z', '2024-03-09'],
  ['Europe/Berlin', '02:30', '2024-03-31T00:40:00Z', '2024-03-31'],
  ['Europe/Berlin', ' 04:00 ', '2024-03-01T00:00:00Z', '2024-02-29'],
  ['Europe/Berlin', '14:00', '2024-03-01T00:00:00Z', '2024-03-01'],
  ['Europe/Berlin', '4:00', '2024-03-01T00:00:00Z', '2024-03-01'],
  ['Nowhere/Land', '04:00', '2024-06-15T03:59:59Z', '2024-06-14'],
])('in %s with a start at "%s", %s belongs to %s', (timezone, startTime, instant, date) => {
  expect(businessDateForInstant({ instant: new Date(instant), timezone, startTime })).toBe(date);
});

it.each([
  ['Europe/Berlin', '02:30'],
  ['America/New_York', '01:30'],
  ['America/Santiago', '00:00'],
  ['Africa/Cairo', '00:00'],
  ['Asia/Beirut', '00:30'],
  ['Australia/Lord_Howe', '02:15'],
])(
  'the days of a year in %s starting at %s tile it, and each holds its own first and last instant',
  (zone, startTime) => {
    // Without the added Z, the text would be read in the time zone of the machine that runs the
    // test.
    const instant = (timestamp: string) => Date.parse(`${timestamp.replace(' ', 'T')}Z`);
    // Dates compare as text: "2024-12-31" sorts before "2025", but "2025-01-01" does not, so the
    // loop ends with the year.
    for (let date = '2024-01-01'; date < '2025'; date = addCalendarDays(date, 1)) {
      const [start, end] = dayBoundsInTimezone(date, zone, startTime);
      // Equal neighbouring bounds mean no gap and no overlap between days.
      expect(dayBoundsInTimezone(addCalendarDays(date, 1), zone, startTime)[0]).toBe(end);
      expect([instant(start), instant(end) - 1].map((at) => localDateInTimezone(at, zone, startTime))).toEqual([
        date,
        date,
      ]);
    }
  },
);

it('counts a UTC day from its start time', () => {
  expect(utcDayBounds('2024-12-31', '05:00')).toEqual(['2024-12-31 05:00:00', '2025-01-01 05:00:00']);
});

it('fails on an instant or a date that is none', () => {
  expect(() => localDateInTimezone(new Date(Number.NaN), 'Europe/Berlin')).toThrow('Invalid time value');
  expect(() => dayBoundsInTimezone('2024-06', 'Europe/Berlin')).toThrow('Invalid time value');
});
