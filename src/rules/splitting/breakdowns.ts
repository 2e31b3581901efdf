/** Divides printable tax components, a bill's or one line's, between checks. */
import { fieldsOf, isList, isRecord, toNumber, toText } from '../fields.ts';
import { type Minor, toMajor, toMinor } from '../money.ts';
import { firstText, type StoredRecord } from '../tax/records.ts';
import {
  addShares,
  allocateSignedMinorUnits,
  allocateTogether,
  carriesWeight,
  reconcileSnapshotAllocations,
  type Weights,
} from './minor-units.ts';
import {
  breakdownList,
  breakdownOwnerLines,
  type DividedLine,
  formatSnapshotMinorAmount,
  type Holdings,
  isLegacyLine,
  isNested,
  snapshotMinorAmount,
} from './stored-tax.ts';

/** For each element of a breakdown, the holdings of the lines that it stems from, where those are known. */
type ComponentWeights = readonly (Weights | undefined)[];

/** A check's place in its split group, and how many units of one line each check of the group holds. */
export interface SiblingAllocation {
  readonly weights: Weights;
  readonly index: number;
}

/** One line's breakdown as one check holds it, so that its components add up to the check's share of `lineTax`. */
export function allocateTaxBreakdownForChild(
  breakdown: string | null,
  { weights, index }: SiblingAllocation,
  lineTax: Minor,
  factor: number,
): string | null {
  const copy = breakdownList(breakdown);
  const entries = (isNested(copy) ? copy.filter(isList).flat() : copy).filter(isRecord).flatMap((component) => {
    const amount = snapshotMinorAmount(component.amount, factor);
    return amount === undefined ? [] : [{ component, amount }];
  });
  if (entries.length === 0) return breakdown;

  const amounts = entries.map(({ amount }) => amount);
  const shares = allocateTogether(amounts, weights, lineTax);
  entries.forEach(({ component }, position) => {
    component.amount = formatSnapshotMinorAmount(component.amount, shares[position]?.[index] ?? 0, factor);
  });
  return JSON.stringify(copy);
}

/** A bill's breakdown as JSON text for each check. `checkTaxes` is the tax that each check carries in all. */
export function allocateTaxBreakdown(
  source: string | null,
  checkTaxes: readonly Minor[],
  weights: Weights,
  componentWeights: ComponentWeights,
  factor: number,
): (string | null)[] {
  const elements = breakdownList(source);
  const nested = isNested(elements);
  if (!(nested ? elements.filter(isList).flat() : elements).some(isRecord)) return weights.map(() => source);

  const amountOf = (component: StoredRecord) => toMinor(toNumber(component.amount) || 0, factor);
  const owners = elements.map((_, position) => componentWeights[position]).map((w) => (carriesWeight(w) ? w : null));
  const shares = nested
    ? divideLists(elements, owners, weights, amountOf)
    : divideFlat(elements, owners, weights, amountOf, checkTaxes);

  return weights.map((_, check) => {
    const share = (component: unknown) => ({
      ...fieldsOf(component),
      amount: toMajor(shares.get(component)?.[check] ?? 0, factor),
    });
    return JSON.stringify(
      nested ? elements.map((list) => (isList(list) ? list.map(share) : list)) : elements.map(share),
    );
  });
}

type ComponentShares = Map<unknown, Minor[] | undefined>;
type AmountOf = (component: StoredRecord) => Minor;

function divideLists(lists: unknown[], owners: (Weights | null)[], weights: Weights, amountOf: AmountOf) {
  const shares: ComponentShares = new Map();
  lists.forEach((list, position) => {
    const components = isList(list) ? list.filter(isRecord) : [];
    const divided = allocateTogether(components.map(amountOf), owners[position] ?? weights);
    for (const [index, component] of components.entries()) shares.set(component, divided[index]);
  });
  return shares;
}

/** Components that belong to no line take the difference between the other components and each check's tax. */
function divideFlat(
  elements: unknown[],
  owners: (Weights | null)[],
  weights: Weights,
  amountOf: AmountOf,
  checkTaxes: readonly Minor[],
) {
  const shares: ComponentShares = new Map();
  const owned: Minor[][] = [];
  const unowned: Minor[][] = [];
  elements.forEach((component, position) => {
    if (!isRecord(component)) return;
    const divided = allocateSignedMinorUnits(amountOf(component), owners[position] ?? weights);
    shares.set(component, divided);
    (owners[position] ? owned : unowned).push(divided);
  });
  const explained = addShares(weights.length, owned);
  const targets = checkTaxes.map((tax, check) => tax - (explained[check] ?? 0));
  reconcileSnapshotAllocations(unowned, targets);
  return shares;
}

export function getTaxBreakdownWeights(
  source: string | null,
  orderLines: readonly DividedLine[],
  holdings: Holdings,
): ComponentWeights {
  const elements = breakdownList(source);
  if (isNested(elements)) return breakdownOwnerLines(elements, orderLines).map(({ id }) => holdings(id));

  const byKey = new Map<string, Weights>();
  for (const line of orderLines.filter(isLegacyLine)) {
    const held = holdings(line.id);
    if (!carriesWeight(held)) continue;
    for (const key of breakdownList(line.tax_breakdown).flat().filter(isRecord).map(componentKey)) {
      byKey.set(key, addShares(held.length, [held, byKey.get(key) ?? []]));
    }
  }
  return elements.map((component) => (isRecord(component) ? byKey.get(componentKey(component)) : undefined));
}

function componentKey({ title, name, label, rate }: StoredRecord): string {
  return `${firstText(title, name, label)}\0${toText(rate ?? '')}`;
}
