import type { Minor } from '../money.ts';

const EPS = 1e-6;
const MIN_HANDOVERS = 4;

export type StockItemKind = 'product' | 'supply';

/** One item over a span of time: opening + received - used + adjusted = closing. */
export interface StockMovementRow {
  id: string;
  name: string;
  unit: string;
  opening: number;
  received: number;
  used: number;
  adjusted: number;
  closing: number;
}

/** A count that differed from the books. */
export interface StockCountLine {
  source: 'handover' | 'count';
  item_kind: StockItemKind;
  id: string;
  name: string;
  unit: string;
  at: string;
  counted_by: string;
  previous_cashier: string | null;
  expected: number;
  counted: number;
  /** Below 0 for a shortage. */
  diff: number;
  value_cents: Minor | null;
  /** The same on all lines that were counted together. */
  group: string;
}

export interface DayStockFacts {
  business_date: string;
  rows: (StockMovementRow & { item_kind: StockItemKind })[];
  counts: StockCountLine[];
  matched_count: number;
  /** An item's first count is its starting stock, not a difference. */
  first_entered: { count: number; names: string[] };
  unpriced_count: number;
  handovers_all_match: number;
  handovers_total: number;
  short_value_cents: Minor;
  extra_value_cents: Minor;
  /** By position in `counts`: the units restored to a short item since its previous count. */
  cancelled_before: Record<number, number>;
  /** By position in `counts`: how many recent counts of a short supply were short too. */
  earlier_shortages: Record<number, number>;
}

export type StockHint =
  | { code: 'maybe_swapped'; short_name: string; extra_name: string; quantity: number; unit: string }
  | { code: 'cancelled_before_count'; name: string; quantity: number; unit: string }
  | { code: 'repeat_shortage'; name: string; times: number }
  | { code: 'negative_stock'; names: string[] }
  | { code: 'handover_not_counted'; count: number };

type HintFacts = Pick<
  DayStockFacts,
  'counts' | 'rows' | 'cancelled_before' | 'earlier_shortages' | 'handovers_total' | 'handovers_all_match'
>;

/** Likely causes of the day's count differences, the more specific kinds first. */
export function stockHints(facts: HintFacts): StockHint[] {
  const swaps = findSwaps(facts.counts);
  const hints: StockHint[] = [];
  for (const [short, extra] of swaps) {
    const { name, diff, unit } = short;
    hints.push({ code: 'maybe_swapped', short_name: name, extra_name: extra.name, quantity: -diff, unit });
  }
  hints.push(...explainShortages(facts, new Set(swaps.keys())));

  const names = facts.rows.filter((row) => row.closing < -EPS).map((row) => row.name);
  if (names.length > 0) hints.push({ code: 'negative_stock', names });
  // If a shelf always matches, its counts were probably copied from the expected figures.
  if (facts.handovers_total >= MIN_HANDOVERS && facts.handovers_all_match === facts.handovers_total) {
    hints.push({ code: 'handover_not_counted', count: facts.handovers_total });
  }
  return hints;
}

const itemOf = (line: StockCountLine) => `${line.item_kind}:${line.id}`;

/** Pairs a shortage with an equal overage in the same stock count: one item was probably sold as the other. */
function findSwaps(counts: readonly StockCountLine[]): Map<StockCountLine, StockCountLine> {
  const swaps = new Map<StockCountLine, StockCountLine>();
  const extras = new Set(counts.filter((line) => line.diff > 0));
  for (const short of counts.filter((line) => line.diff < 0)) {
    const extra = [...extras].find(
      (line) =>
        itemOf(line) !== itemOf(short) &&
        line.group === short.group &&
        line.unit === short.unit &&
        Math.abs(line.diff + short.diff) < EPS,
    );
    if (!extra) continue;
    extras.delete(extra);
    swaps.set(short, extra);
  }
  return swaps;
}

function explainShortages(facts: HintFacts, swapped: ReadonlySet<StockCountLine>): StockHint[] {
  const cancellations: StockHint[] = [];
  const repeats = new Map<string, StockHint & { times: number }>();
  for (const [position, line] of facts.counts.entries()) {
    if (line.diff >= 0 || swapped.has(line)) continue;
    const restored = facts.cancelled_before[position] ?? 0;
    const times = (facts.earlier_shortages[position] ?? 0) + 1;
    if (restored + EPS >= -line.diff) {
      cancellations.push({ code: 'cancelled_before_count', name: line.name, quantity: restored, unit: line.unit });
    } else if (times > (repeats.get(itemOf(line))?.times ?? 1)) {
      repeats.set(itemOf(line), { code: 'repeat_shortage', name: line.name, times });
    }
  }
  return [...cancellations, ...repeats.values()];
}
