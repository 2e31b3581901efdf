/** The command line, as in `npm run bench -- --days 730`. `docs/benchmark.md` explains each option. */
import { parseArgs } from 'node:util';

/**
 * Also the default of `--only`, so leaving that option out runs every part.
 */
const PARTS = ['floor', 'shops', 'reads', 'backup', 'memory'] as const;

const { values } = parseArgs({
  options: {
    against: { type: 'string' },
    build: { type: 'string' },
    days: { type: 'string', default: '365' },
    only: { type: 'string', default: PARTS.join() },
  },
});

/**
 * Names are not trimmed: `shops,reads` passes, but `shops, reads` fails because of the space.
 */
const parts = values.only.split(',');
if (!parts.every((name) => PARTS.some((part) => part === name))) throw new Error(`--only takes ${PARTS.join(', ')}`);
// Tested as text, so `0`, `1.5` and `1e3` are refused before `Number` could accept them.
if (!/^[1-9]\d*$/.test(values.days)) throw new Error('--days takes a whole number');

export const options = { against: values.against, build: values.build, days: Number(values.days) };

export function isWanted(part: (typeof PARTS)[number]): boolean {
  return parts.includes(part);
}
