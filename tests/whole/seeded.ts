import { createHash } from 'node:crypto';

/** A whole number below the bound that depends on nothing but the words. */
export function draw(bound: number, ...words: (string | number)[]): number {
  return createHash('sha256').update(words.join('|')).digest().readUInt32BE() % bound;
}
