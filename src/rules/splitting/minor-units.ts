/** Divides whole minor units between guest checks so that none is lost or counted twice. */
import { sumOf } from '../lists.ts';
import type { Minor } from '../money.ts';

/** One non-negative number per check, in the order of the checks. */
export type Weights = readonly number[];

/** Remainders closer than this differ only by floating-point noise. */
const REMAINDER_TOLERANCE = 1e-9;

export function total(amounts: readonly number[]): number {
  return sumOf(amounts, (amount) => amount);
}

export function carriesWeight(weights: Weights | undefined): weights is Weights {
  return weights?.some((weight) => weight > 0) ?? false;
}

/** Adds lists of `count` shares check by check. */
export function addShares(count: number, lists: readonly (readonly number[])[]): number[] {
  return Array.from({ length: count }, (_, check) => sumOf(lists, (shares) => shares[check] ?? 0));
}

/** The largest-remainder method; the earlier check wins a tie. If the weights add up to 0, the shares are equal. */
export function allocateMinorUnits(amount: Minor, weights: Weights): Minor[] {
  const effective = total(weights) === 0 ? weights.map(() => 1) : weights;
  const whole = total(effective);
  const shares = effective.map((weight, check) => {
    const exact = (amount * weight) / whole;
    return { check, units: Math.floor(exact), remainder: exact - Math.floor(exact) };
  });
  const left = amount - sumOf(shares, ({ units }) => units);
  const queue = shares.toSorted((a, b) =>
    Math.abs(a.remainder - b.remainder) <= REMAINDER_TOLERANCE ? a.check - b.check : b.remainder - a.remainder,
  );
  for (const share of queue.slice(0, left)) share.units += 1;
  return shares.map(({ units }) => units + 0);
}

/** A negative amount is divided like the positive amount, with the signs reversed. */
export function allocateSignedMinorUnits(amount: Minor, weights: Weights): Minor[] {
  const shares = allocateMinorUnits(Math.abs(amount), weights);
  return amount < 0 ? shares.map((share) => 0 - share) : shares;
}

/** Moves single units between checks, in place, until each check meets its target. Every entry keeps its own total. */
export function reconcileSnapshotAllocations(entries: readonly Minor[][], targets: readonly Minor[]): void {
  const gaps = targets.map((target, check) => target - sumOf(entries, (shares) => shares[check] ?? 0));
  for (;;) {
    const deficit = gaps.findIndex((gap) => gap > 0);
    const excess = gaps.findIndex((gap) => gap < 0);
    if (deficit < 0 || excess < 0) return;
    const entry =
      entries.find((shares) => (shares[excess] ?? 0) > 0) ?? entries.find((shares) => (shares[deficit] ?? 0) < 0);
    if (!entry) return;
    moveUnit(entry, excess, deficit);
    moveUnit(gaps, deficit, excess);
  }
}

function moveUnit(shares: number[], from: number, to: number): void {
  shares[from] = (shares[from] ?? 0) - 1;
  shares[to] = (shares[to] ?? 0) + 1;
}

/** Divides several amounts so that each adds up by itself, and each check holds its fair share of `sum`. */
export function allocateTogether(amounts: readonly Minor[], weights: Weights, sum: Minor = total(amounts)): Minor[][] {
  const entries = amounts.map((amount) => allocateSignedMinorUnits(amount, weights));
  reconcileSnapshotAllocations(entries, allocateSignedMinorUnits(sum, weights));
  return entries;
}
