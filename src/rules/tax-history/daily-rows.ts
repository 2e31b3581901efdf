/*
 * Groups tax entries by title, numeric rate and the state of their base, and sums each group into
 * one report row for a business date. `kindOf` supplies both the group key and the row's own
 * fields, so the first entry of a group can speak for the rest. Sums stay decimals until
 * `published` turns them into the row's money values. Entries without full detail get rows of
 * their own, which keeps their amounts in the report without mixing them into known bases.
 */
import { groupBy } from '../lists.ts';
import type { Major } from '../money.ts';
import { published, taxSum } from '../tax/decimals.ts';
import { type Entries, type HistoricalTaxEntry, totalOf } from './entries.ts';

const DAILY_SALES_TAX_INCOMPLETE_WARNING =
  'Incomplete historical tax detail: rate or taxable base was not stored; tax_amount is included in reconciliation.';

export interface DailySalesTaxRow {
  business_date: string;
  tax_name: string;
  /** Percent. */
  tax_rate: number | null;
  /**
   * Null on an incomplete row, as is `gross_amount`.
   */
  taxable_base: Major | null;
  tax_amount: Major;
  gross_amount: Major | null;
  /** Other rows hold the same base, so the bases must not be added up. */
  shared_base: boolean;
  /**
   * False for a shared base and also for an incomplete row, which has no base to add.
   */
  base_additive: boolean;
  incomplete_detail: boolean;
  warning: string;
}

/** One row per tax, rate and kind of base, the largest amount first. */
export function aggregateDailyTaxRows(businessDate: string, entries: Entries): DailySalesTaxRow[] {
  // The key is text because two equal objects would not match as map keys.
  const groups = groupBy(entries, (entry) => JSON.stringify(kindOf(entry)));
  return [...groups.values()].flatMap((group) => rowOf(businessDate, group)).sort(inReportOrder);
}

function kindOf({ title, rate, taxableBase, sharedBase, incompleteDetail }: HistoricalTaxEntry) {
  const complete = !incompleteDetail && rate !== null && taxableBase !== null;
  return { title, rate: rate === null ? null : Number(rate), complete, shared: complete && sharedBase };
}

function rowOf(business_date: string, group: Entries): DailySalesTaxRow[] {
  const [first] = group;
  if (!first) return [];
  const { title, rate, complete, shared } = kindOf(first);
  const amount = totalOf(group);
  const base = complete ? taxSum(group.map(({ taxableBase }) => taxableBase ?? 0)) : null;
  // A sale at the zero rate has a base, and stays.
  if (amount.isZero() && (!base || base.isZero())) return [];
  return [
    {
      business_date,
      tax_name: title,
      tax_rate: rate,
      taxable_base: base && published(base),
      tax_amount: published(amount),
      gross_amount: base && published(base.plus(amount)),
      shared_base: shared,
      base_additive: complete && !shared,
      incomplete_detail: !complete,
      warning: complete ? '' : DAILY_SALES_TAX_INCOMPLETE_WARNING,
    },
  ];
}

/**
 * Ties in amount go by name, then by rate, where a missing rate counts as -1 and so precedes a
 * zero rate.
 */
function inReportOrder(a: DailySalesTaxRow, b: DailySalesTaxRow): number {
  return (
    b.tax_amount - a.tax_amount ||
    a.tax_name.localeCompare(b.tax_name) ||
    (a.tax_rate ?? -1) - (b.tax_rate ?? -1) ||
    Number(a.shared_base) - Number(b.shared_base)
  );
}
