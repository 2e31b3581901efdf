/** An amount in whole currency units (12.5 is twelve euros fifty), as orders, bills and the catalog store it. */
export type Major = number;

/** An integer amount in the currency's smallest unit, as every `_cents` and `_minor` column stores it. */
export type Minor = number;

/** `factor` is the number of minor units in one major unit: 100 for euros, 1 for yen. */
export function toMinor(amount: Major, factor: number): Minor {
  // Adding zero turns a negative zero into zero, which would otherwise be printed with its sign.
  return Math.round(amount * factor) + 0;
}

export function toMajor(amount: Minor, factor: number): Major {
  return amount / factor;
}

/** The amount rounded to a whole number of minor units. */
export function roundMajor(amount: Major, factor: number): Major {
  return toMajor(toMinor(amount, factor), factor);
}
