/** An order's lines as one bill shows them: a guest check's share of each, and their tax after the discount. */
import type { Decimal } from 'decimal.js';
import { fieldsOf, isList, isRecord, parseJson, toNumber } from '../fields.ts';
import { type Major, type Minor, toMajor, toMinor } from '../money.ts';
import { isExcludedFromBillReceipt } from '../orders/item-statuses.ts';
import { finiteDecimalOrNull, fixedText, placesOfFactor, plainSum, roundPlaces, timesRatio } from '../tax/decimals.ts';
import { allocateDocumentTaxRounding, type RoundedItemTax } from '../tax/document-rounding.ts';
import { componentsOf, firstText, isSnapshot, noChargeTaxes, type StoredSnapshot, taxLineId } from '../tax/records.ts';
import { isWhole, scaleTaxSnapshots, type TaxRatio } from '../tax/scaling.ts';
import { allocateTaxBreakdownForChild, type SiblingAllocation } from './breakdowns.ts';
import { allocateSignedMinorUnits } from './minor-units.ts';
import {
  type DividedLine,
  getPersistedChildTaxBreakdowns,
  getTaxDiscountRatio,
  hasSnapshotLines,
  snapshotRecords,
  taxBreakdownMinorTotal,
} from './stored-tax.ts';

/** A line as it is stored, and as it comes back: its tax records are JSON text. */
interface StoredLine extends DividedLine {
  readonly tax_breakdown: string | null;
  readonly tax_snapshot: string | null;
}

interface ProjectedOrder {
  readonly subtotal: Major;
  readonly discount_amount: Major;
  readonly tax_snapshot: string | null;
}

/** What one bill holds of its order. Both maps go by line id, and are empty for a bill that was never split. */
export interface BillShare {
  /**
   * Units of each line that this bill holds. Once the map has entries, a line missing from it is
   * left off the bill.
   */
  readonly units: ReadonlyMap<number, number>;
  /**
   * How a line was divided between checks, so that their rounded taxes add up to the line's.
   */
  readonly siblings: ReadonlyMap<number, SiblingAllocation>;
}

/** A line's tax after the discount, as the order's snapshot holds it. */
type SavedTax = Omit<RoundedItemTax, 'handled'>;

/**
 * Picks the bill's lines, then restates their amounts for its share and the discount. Without a
 * discount, a line in neither map comes back as the same object. Under one, even an empty map from
 * `savedTaxes` counts as present, so every line is projected.
 */
export function projectOrderItems<Line extends StoredLine>(
  order: ProjectedOrder,
  lines: readonly Line[],
  { units, siblings }: BillShare,
  factor: number,
): Line[] {
  const ratio = getTaxDiscountRatio(order);
  const saved = isWhole(ratio) ? undefined : savedTaxes(order, lines, ratio, factor);
  return lines
    .filter(({ id }) => units.size === 0 || units.has(id))
    .map((line) =>
      saved || units.has(line.id) || siblings.has(line.id)
        ? projectLine(line, units.get(line.id), siblings.get(line.id), saved?.get(line.id), ratio, factor)
        : line,
    );
}

/** A line without a snapshot shows the tax that the bill itself has stored for it. */
export function applyPersistedChildTaxBreakdowns<Line extends StoredLine>(
  projected: readonly Line[],
  orderLines: readonly DividedLine[],
  billBreakdown: string | null,
  factor: number,
): Line[] {
  // `orderLines` must be the order's lines, not just this bill's, since a list finds its owner by
  // position.
  const persisted = getPersistedChildTaxBreakdowns(billBreakdown, orderLines);
  return projected.map((line) => {
    const list = persisted.get(line.id);
    if (!list || hasSnapshotLines(line.tax_snapshot)) return line;
    const tax_amount = toMajor(taxBreakdownMinorTotal(list, factor), factor);
    // Wrapped in another list to keep the nested form, with one inner list per line.
    return { ...line, tax_amount, tax_breakdown: JSON.stringify([list]) };
  });
}

function projectLine<Line extends StoredLine>(
  line: Line,
  units: number | undefined,
  sibling: SiblingAllocation | undefined,
  saved: SavedTax | undefined,
  ratio: Decimal,
  factor: number,
): Line {
  // Two of 3 units give 2/3. A quantity of zero counts as the whole line, which avoids a division
  // by zero.
  const part = units !== undefined && line.quantity > 0 ? units / line.quantity : 1;
  const itemised = hasSnapshotLines(line.tax_snapshot);
  const lineTax: Minor = saved
    ? toMinor(saved.taxAmount, factor)
    : roundPlaces(timesRatio(line.tax_amount || 0, ratio).times(factor), 0).toNumber();
  // Dividing by the siblings' weights keeps the sum: 5 units over two equal checks are 3 and 2,
  // where rounding 2.5 separately would give 3 twice.
  const tax = sibling
    ? (allocateSignedMinorUnits(lineTax, sibling.weights)[sibling.index] ?? 0)
    : Math.round(lineTax * part);
  // A saved breakdown already has the discount in it, so `ratio` must not be applied again.
  const breakdown = saved
    ? JSON.stringify(saved.breakdown)
    : scaleTaxBreakdown(line.tax_breakdown, itemised ? 1 : ratio, factor);
  const scaledSnapshot = () => {
    // For the same reason a saved snapshot is scaled by the share alone. The line's own needs
    // both: half price and 2/3 of the units make 1/3.
    const [source, by] = saved ? [saved.snapshotJson, part] : [line.tax_snapshot, ratio.times(part)];
    return scaleTaxSnapshots([source], by, factor)[0] ?? null;
  };
  // Prices are cut by the share and not by the discount. For 1 of 3 units, 10.00 becomes 3.33.
  const share = (amount: Major) => Number((amount * part).toFixed(placesOfFactor(factor)));

  return {
    ...line,
    quantity: units ?? line.quantity,
    subtotal: share(line.subtotal),
    total: share(line.total),
    tax_amount: toMajor(tax, factor),
    tax_breakdown: sibling
      ? allocateTaxBreakdownForChild(breakdown, sibling, lineTax, factor)
      : scaleTaxBreakdown(breakdown, part, factor),
    tax_snapshot: sibling || !itemised ? line.tax_snapshot : scaledSnapshot(),
  };
}

/**
 * Scales each `amount` in a flat or nested breakdown: text stays text and a number stays a number.
 * Entries without a finite amount are kept, and so is the whole text when nothing could be parsed.
 */
function scaleTaxBreakdown(text: string | null, ratio: TaxRatio, factor: number): string | null {
  const parsed = isWhole(ratio) ? undefined : parseJson(text);
  if (parsed === undefined) return text;
  const scale = (value: unknown): unknown => {
    if (isList(value)) return value.map(scale);
    const amount = isRecord(value) ? finiteDecimalOrNull(value.amount) : null;
    if (!amount) return value;
    const scaled = fixedText(timesRatio(amount, ratio), placesOfFactor(factor));
    return { ...fieldsOf(value), amount: typeof fieldsOf(value).amount === 'string' ? scaled : Number(scaled) };
  };
  return JSON.stringify(scale(parsed));
}

/**
 * The saved tax by line id. Records are matched by the ids in the order's snapshot, or else by position. When it has no
 * item records, the tax is calculated again from the lines' own snapshots.
 */
function savedTaxes(order: ProjectedOrder, lines: readonly StoredLine[], ratio: Decimal, factor: number) {
  const records = snapshotRecords(order.tax_snapshot).filter(isRecord);
  const isCharge = (record: Record<string, unknown>) => typeof record.chargeKind === 'string';
  const entries = records.filter(isSnapshot).filter((record) => !isCharge(record) && record.lines.length > 0);
  const printed = lines.filter(({ status }) => !isExcludedFromBillReceipt(status));
  const saved = new Map<number, SavedTax>();
  const keep = (line: StoredLine | undefined, tax: SavedTax | undefined) => {
    if (line && tax) saved.set(line.id, tax);
  };

  // Without item records, the rounding is worked out afresh over the printed lines and the stored
  // charges together. A line that is not `handled` gets no entry, and `projectLine` then scales it
  // alone.
  if (entries.length === 0) {
    const charges = records.filter(isCharge).map((record) => JSON.stringify(record));
    const { itemOutputs } = allocateDocumentTaxRounding({
      items: printed.map((line, index) => ({ snapshot: line.tax_snapshot, lineIdOverride: taxLineId(index, line.id) })),
      chargeTaxes: { ...noChargeTaxes(), breakdowns: charges.map(() => []), snapshotJson: charges },
      currency: '',
      minorFactor: factor,
      itemTaxRatio: ratio,
    });
    for (const [index, output] of itemOutputs.entries()) keep(printed[index], output.handled ? output : undefined);
    return saved;
  }

  const byId = new Map<string | undefined, StoredLine>(lines.map((line) => [String(line.id), line]));
  for (const entry of entries) {
    keep(byId.get(/^line-\d+:(.+)$/.exec(firstText(fieldsOf(entry.lines[0]).lineId))?.[1]), toSavedDocOutput(entry));
  }
  // Position counts only if nothing was matched by id and the numbers agree. With unequal numbers
  // a tax could land on the wrong line.
  const taxed = printed.filter((line) => hasSnapshotLines(line.tax_snapshot));
  if (saved.size === 0 && taxed.length === entries.length) {
    for (const [index, entry] of entries.entries()) keep(taxed[index], toSavedDocOutput(entry));
  }
  return saved;
}

function toSavedDocOutput(entry: StoredSnapshot): SavedTax | undefined {
  const line = fieldsOf(entry.lines[0]);
  if (!isList(line.components)) return undefined;
  const breakdown = componentsOf(line).map(({ label, title, name, rate, amountPer, amount }) => ({
    title: firstText(label, title, name),
    rate: toNumber(rate ?? amountPer) || 0,
    amount: toNumber(amount) || 0,
  }));
  // Summed from the components, so that the tax equals the breakdown beside it. The record's own
  // `taxAmount` is not read.
  const taxAmount = plainSum(breakdown.map(({ amount }) => amount)).toNumber();
  return { taxAmount, breakdown, snapshotJson: JSON.stringify(entry) };
}
