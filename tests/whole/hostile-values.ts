const nested = (open: string, close: string, levels: number) => `${open.repeat(levels)}1${close.repeat(levels)}`;

export const BOTTOMLESS = nested('[', ']', 10_000);

export const UNDECODABLE = '%E0%A4%A';

const TEXTS = [
  '',
  '__proto__',
  'constructor',
  `x'"; --\\%_*(`,
  '../../../../etc/passwd',
  '{CUT}{INIT}{QR}\u001b@\u001dV\u0000\n',
  '\ud800\u202e😀',
  '1e400',
  '1e999999999',
  '-1',
  '1.5',
  '99999999999999999999',
  '9999-12-31',
  '0000-00-00',
  'x'.repeat(12_000),
];

/** As JSON text, because no encoder would write some of them. */
export const HOSTILE_JSON = [
  ...['null', 'true', '0', '-1', '0.001', '1e-320', '9007199254740991', '1e21', '1e308', '-1e308', '1e999'],
  ...['[]', '[null]', '[[1],{}]', '["a","a"]', '{}', '{"toString":1,"valueOf":1}', '[{"toString":1,"valueOf":1}]'],
  '{"__proto__":{"polluted":true},"constructor":{"prototype":{"polluted":true}},"length":1e9}',
  BOTTOMLESS,
  nested('{"a":', '}', 200),
  ...TEXTS.map((text) => JSON.stringify(text)),
];

/** As they stand in an address. */
export const HOSTILE_SEGMENTS = [
  ...['..', '%2e%2e%5c', UNDECODABLE, '0', 'NaN'],
  ...TEXTS.flatMap((text) => (text ? encodeURIComponent(Buffer.from(text).toString()) : [])),
];

/** As JSON text. Most end in another character, because a pattern does its worst work when it fails at the very end. */
export function longTexts(length: number) {
  const run = (start: string, repeated: string, end = '!') => JSON.stringify(start + repeated.repeat(length) + end);
  return {
    digits: run('1', '7'),
    blanks: run('a', ' '),
    runs: [
      ...['0x', '0b', '1', '0.', '+1'].map((start) => run(start, '1', '')),
      ...[...'a0./-_,@{[<*"\n\u0301'].map((character) => run('', character)),
      ...[...'./0'].map((character) => run('http://a', character)),
    ],
  };
}
