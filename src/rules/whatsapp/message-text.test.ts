import { expect, it } from 'vitest';
import { stripLinkSchemes, truncateUtf16Safe } from './message-text.ts';

it.each([
  ['Flat white', 10, 'Flat white'],
  ['Flat white', 8, 'Flat...'],
  ['Flat white', 3, 'Fla'],
  ['Flat white', 0, ''],
  ['Tea🍵 for two', 7, 'Tea...'],
])('cuts %j to %i units', (text, units, cut) => {
  expect(truncateUtf16Safe(text, units)).toBe(cut);
});

it('strips the schemes that begin a word', () => {
  expect(stripLinkSchemes('HTTP://a.example (https://http://b.example) xhttp://c')).toBe(
    'a.example (b.example) xhttp://c',
  );
});
