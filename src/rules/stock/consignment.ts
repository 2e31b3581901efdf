import type { Minor } from '../money.ts';
import { roundQuantity } from './units.ts';

/** Units that joined or left a pool's consignment stock, and where in the stock ledger that happened. */
export interface ConsignmentEvent {
  readonly quantity: number;
  readonly ledger_id: number;
}

export interface Delivery extends ConsignmentEvent {
  readonly supplier_id: string | null;
  readonly total_cost_cents: Minor | null;
}

export interface OpenDelivery extends Delivery {
  readonly remaining: number;
}

/** The deliveries that still have units once those settled or returned are taken off, oldest first. */
export function remainingReceipts(deliveries: readonly Delivery[], consumed: number): OpenDelivery[] {
  const open: OpenDelivery[] = [];
  let left = roundQuantity(consumed);
  for (const delivery of deliveries) {
    const taken = Math.min(left, delivery.quantity);
    left = roundQuantity(left - taken);
    const remaining = roundQuantity(delivery.quantity - taken);
    if (remaining > 0) open.push({ ...delivery, remaining });
  }
  return open;
}

/**
 * The ledger row of the latest delivery that arrived while no units were outstanding. Sales before it came from the
 * shop's own stock. It does not change when an older delivery is used up, so after a return the sold units are still
 * owed.
 */
export function currentRunStart(
  deliveries: readonly ConsignmentEvent[],
  removals: readonly ConsignmentEvent[],
): number {
  // The sort is stable, so a settlement with the same ledger id as a delivery comes after that delivery.
  const events = [...deliveries, ...removals.map((removal) => ({ ...removal, quantity: -removal.quantity }))].sort(
    (a, b) => a.ledger_id - b.ledger_id,
  );
  let start = 0;
  let outstanding = 0;
  for (const { quantity, ledger_id } of events) {
    if (quantity > 0 && outstanding <= 0) start = ledger_id;
    outstanding = roundQuantity(outstanding + quantity);
  }
  return start;
}

/** What sold units cost, oldest delivery first. Rounded once, not for each delivery. */
export function priceSoldUnits(open: readonly OpenDelivery[], sold: number): Minor {
  let amount = 0;
  let left = sold;
  for (const { remaining, total_cost_cents, quantity } of open) {
    const units = Math.min(left, remaining);
    amount += (units * (total_cost_cents ?? 0)) / quantity;
    left = roundQuantity(left - units);
  }
  return Math.round(amount);
}
