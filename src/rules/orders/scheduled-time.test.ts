/*
 * Pins the conversion between a zone's wall clock and instants, mostly at the edges of clock
 * changes in Berlin and New York. The parser cases share one fixed "now", so their results do not
 * depend on the day they run. The last cases cover display and the suggested time, which has to be
 * one the parser accepts.
 */
import { describe, expect, it } from 'vitest';
import {
  formatInstantForDateTimeInput,
  formatScheduledInstantForDisplay,
  parseScheduledForInput,
  suggestFutureScheduleWallClock,
} from './scheduled-time.ts';

const BERLIN = 'Europe/Berlin';
const NEW_YORK = 'America/New_York';
const NEW_YEAR = Date.parse('2026-01-01T00:00:00Z');

describe('parseScheduledForInput', () => {
  // Readings just outside a clock change are accepted. In Berlin on 29 March, 01:59 is 00:59 UTC
  // and 03:00 is 01:00 UTC, one minute later. A fraction of ".5" means 500 milliseconds.
  it.each([
    [BERLIN, '2026-03-29T01:59', '2026-03-29T00:59:00.000Z'],
    [BERLIN, '2026-03-29T03:00', '2026-03-29T01:00:00.000Z'],
    [BERLIN, '2026-10-25T01:59', '2026-10-24T23:59:00.000Z'],
    [BERLIN, '2026-10-25T03:00', '2026-10-25T02:00:00.000Z'],
    [NEW_YORK, '2026-03-08T03:00', '2026-03-08T07:00:00.000Z'],
    [NEW_YORK, '2026-11-01T00:59', '2026-11-01T04:59:00.000Z'],
    [NEW_YORK, '2026-11-01T02:00', '2026-11-01T07:00:00.000Z'],
    [' Asia/Kolkata ', ' 2028-02-29 00:00:07.5 ', '2028-02-28T18:30:07.500Z'],
    ['UTC', '2026-01-01T00:00:00.001', '2026-01-01T00:00:00.001Z'],
  ])('in %s reads %s as %s', (zone, input, isoUtc) => {
    expect(parseScheduledForInput(input, zone, NEW_YEAR)).toEqual({ ok: true, isoUtc, instantMs: Date.parse(isoUtc) });
  });

  // 24:00 has the right format but rolls over into the next day, so it fails as a calendar date. A
  // time equal to "now" is already past, while the accepted case above is one millisecond later.
  it.each([
    ['Mars/Olympus', 5, 'INVALID_TIMEZONE', 'not configured'],
    [BERLIN, '  ', 'INVALID_FORMAT', 'a valid date and time'],
    [BERLIN, '2026-06-01T10:00Z', 'INVALID_FORMAT', 'formatted as'],
    [BERLIN, '2026-06-01T10:00.5', 'INVALID_FORMAT', 'formatted as'],
    [BERLIN, '2026-02-29T10:00', 'INVALID_CALENDAR_DATE', 'calendar date'],
    [BERLIN, '2026-06-01T24:00', 'INVALID_CALENDAR_DATE', 'calendar date'],
    [
      BERLIN,
      '2026-03-29T02:30',
      'DST_NONEXISTENT_TIME',
      '(2026-03-29 02:30) does not exist in store timezone Europe/Berlin',
    ],
    [BERLIN, '2026-10-25T02:00:30', 'DST_AMBIGUOUS_TIME', '(2026-10-25 02:00:30) occurs twice'],
    [NEW_YORK, '2026-03-08T02:00', 'DST_NONEXISTENT_TIME', '(2026-03-08 02:00)'],
    [NEW_YORK, '2026-11-01T01:30', 'DST_AMBIGUOUS_TIME', 'occurs twice'],
    ['UTC', '2026-01-01T00:00', 'PAST_SCHEDULED_TIME', 'in the future'],
  ])('in %s refuses %j with %s', (zone, input, code, message) => {
    expect(parseScheduledForInput(input, zone, NEW_YEAR)).toEqual({
      ok: false,
      code,
      message: expect.stringContaining(message),
    });
  });
});

it('shows an instant on the clock of the zone', () => {
  // Seconds are cut off, not rounded: 00:00:59 UTC shows as 02:00.
  expect(formatInstantForDateTimeInput('2026-06-01 00:00:59', BERLIN)).toBe('2026-06-01T02:00');
  expect(formatInstantForDateTimeInput('soon', BERLIN)).toBe('');
  expect(formatScheduledInstantForDisplay('2026-06-01T10:05:00.000Z', BERLIN, 'en-GB')).toMatch(/^1 Jun 2026.*12:05$/);
  // A malformed locale makes the formatter throw, and the plain form is shown instead.
  expect(formatScheduledInstantForDisplay('2026-06-01T10:05:00.000Z', BERLIN, 'not a locale')).toBe('2026-06-01 12:05');
  expect(formatScheduledInstantForDisplay(new Date(), 'Mars/Olympus', 'en')).toBe('');
});

it('suggests a round time ahead, beyond an hour that is repeated', () => {
  const morning = Date.parse('2026-06-01T10:02:10Z');
  // 10:02:10 plus the default 30 minutes is 10:32:10, rounded up to 10:35 UTC, which is 12:35 in
  // Berlin.
  expect(suggestFutureScheduleWallClock(BERLIN, morning)).toBe('2026-06-01T12:35');
  // Two minutes are raised to the minimum of five: 10:07:10 becomes 10:10 UTC.
  expect(suggestFutureScheduleWallClock(BERLIN, morning, 2)).toBe('2026-06-01T12:10');
  // The first candidate, 00:00 UTC, reads 02:00, which occurs twice that night. Eight steps of a
  // quarter hour lead to 03:00.
  expect(suggestFutureScheduleWallClock(BERLIN, Date.parse('2026-10-24T23:30:00Z'))).toBe('2026-10-25T03:00');
  expect(suggestFutureScheduleWallClock('', morning)).toBe('');
});
