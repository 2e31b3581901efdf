/*
 * Checks keyword matching and reply parsing against tables of typed messages, with today fixed so
 * that the expected birthdays never shift.
 */
import { expect, it } from 'vitest';
import { matchesKeyword, parseSignupReply } from './signup-messages.ts';

/**
 * Two-digit years are read against this day: 26 gives 2025 - (1999 % 100) = 1926.
 */
const TODAY = Date.parse('2025-06-15T10:00:00Z');

// The word сок becomes sok by sound and cok by shape, so both spellings match. A keyword without
// letters or digits matches nothing.
it.each([
  ['bonus', 'BONUS', true],
  ['bonus', '🎁 Bonus!', true],
  ['bonus', 'БОНУС', true],
  ['bonus', 'bonus please', true],
  ['bonus', 'bonuses', false],
  ['bonus', 'my bonus', false],
  ['сок', 'sok', true],
  ['сок', 'COK', true],
  ["sovg'a", 'SOVG´A', true],
  ['!!!', '???', false],
])('keyword %j in %j: %j', (keyword, message, matches) => {
  expect(matchesKeyword(message, keyword)).toBe(matches);
});

it.each([
  ['меня зовут аида 15.03.92', 'Аида', '1992-03-15'],
  ["aida-maria o'neil", 'Aida-Maria Oʻneil', null],
  ["I'm McDonald, 1/2-25 😀", 'McDonald', '2025-02-01'],
  ['5.5.26 Яна', 'Яна', '1926-05-05'],
  ['я - бек...', 'Бек', null],
  ['Aida 31.02.1990', 'Aida', null],
  ['Aida 01.01.1899', 'Aida', null],
  ['Aida 16.06.2025', 'Aida', null],
  ['Aida 15.03.199', 'Aida', null],
])('reads %j', (reply, name, birthday) => {
  expect(parseSignupReply(reply, TODAY)).toEqual({ name, birthday });
});

// The date and the lead-in are removed first, so either one alone leaves no name. 61 letters is
// one over the limit.
it.each(['A', '15.03.1992', '😀😀', 'my name is', '--..', 'a'.repeat(61)])('finds no name in %j', (reply) => {
  expect(parseSignupReply(reply, TODAY)).toBeNull();
});
