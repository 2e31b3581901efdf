import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { refuse } from '../../rules/refusal.ts';
import { type DayStockFacts, stockHints } from '../../rules/stock/stock-hints.ts';
import { dayStockFacts } from './stock-facts.ts';

/** Stock is valued at cost, so without `withValues` only quantities go out. The hints are the same either way. */
export function dayStockReport(businessDate: string | undefined, withValues: boolean) {
  const today = currentBusinessDate();
  if (businessDate && businessDate > today) refuse(400, 'date must not be in the future');
  const facts = dayStockFacts(businessDate ?? today);
  return { ...(withValues ? facts : withoutValues(facts)), hints: stockHints(facts) };
}

function withoutValues(facts: DayStockFacts): DayStockFacts {
  const counts = facts.counts.map((line) => ({ ...line, value_cents: null }));
  return { ...facts, counts, short_value_cents: 0, extra_value_cents: 0, unpriced_count: 0 };
}
