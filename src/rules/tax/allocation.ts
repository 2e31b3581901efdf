/** Makes amounts that are rounded one by one add up to a total that is rounded once. */
import type { Decimal } from 'decimal.js';
import { plainSum, roundPlaces, TaxDecimal, taxSum } from './decimals.ts';

/** A fixed locale, so that the same sale rounds alike on every machine. */
const collator = new Intl.Collator('en');

/** An unrounded amount with the texts that order it among equal remainders. Position decides last. */
export interface Share {
  raw: Decimal;
  tieBreaks: readonly string[];
}

type Rounded<T> = T & { rounded: Decimal };

/** Rounds the total by `method`, floors each share and gives what is left to the largest remainders. */
export function allocateByLargestRemainder<T extends Share>(
  shares: T[],
  places: number,
  method: unknown,
): Rounded<T>[] {
  const target = roundPlaces(taxSum(shares.map((share) => share.raw)), places, method);
  return correct(shares, places, 'floor', target);
}

/** Rounds each share half-up, then meets the target by adjusting the shares with the largest rounding errors. */
export function fitToTarget<T extends Share>(shares: T[], places: number, target: Decimal): Rounded<T>[] {
  return correct(shares, places, 'half_up', target);
}

function correct<T extends Share>(shares: T[], places: number, method: string, target: Decimal): Rounded<T>[] {
  const results = shares.map((share) => ({ ...share, rounded: roundPlaces(share.raw, places, method) }));
  const quantum = new TaxDecimal(10).pow(-places);
  const delta = roundPlaces(target.minus(plainSum(results.map((share) => share.rounded))).div(quantum), 0);
  if (delta.isZero() || results.length === 0) return results;

  const direction = delta.isNegative() ? -1 : 1;
  const queue = results
    .map((share) => ({ share, remainder: share.raw.minus(share.rounded) }))
    .sort((a, b) => direction * b.remainder.comparedTo(a.remainder) || compareTieBreaks(a.share, b.share));
  // With more units than shares, the queue is gone through more than once.
  const fullRounds = delta.abs().divToInt(queue.length);
  const lastRound = delta.abs().mod(queue.length).toNumber();
  queue.forEach(({ share }, position) => {
    const units = fullRounds.plus(position < lastRound ? 1 : 0);
    share.rounded = share.rounded.plus(units.times(quantum).times(direction));
  });
  return results;
}

function compareTieBreaks(a: Share, b: Share): number {
  for (const [index, text] of a.tieBreaks.entries()) {
    const order = collator.compare(text, b.tieBreaks[index] ?? '');
    if (order !== 0) return order;
  }
  return 0;
}
