import {
  type AppliedCharge,
  parseAppliedCharges,
  STANDARD_CHARGE_COLUMN_IDS,
  type StandardChargeColumnId,
  type StandardChargeColumns,
  serializeAppliedCharges,
} from '../../rules/charges/breakdown.ts';
import { type ChargeRequest, type ChargeResolution, resolveOrderCharges } from '../../rules/charges/engine.ts';
import type { Major } from '../../rules/money.ts';
import { getChargeDefinitions } from '../settings/charges.ts';
import { getTenantCurrency } from '../settings/regional.ts';

/** The columns of an order that its charges depend on. */
interface ChargedOrder extends Record<StandardChargeColumnId, Major | null> {
  type: string | null;
  charges_breakdown: string | null;
}

/** What a recomputation takes from the charges engine, and writes to the order and its unpaid bills. */
export interface EngineChargeUpdate {
  appliedCharges: AppliedCharge[];
  ownsServiceChargeColumn: boolean;
  ownsPackagingChargeColumn: boolean;
  /** The engine's amounts, for the columns it owns only. */
  chargeColumnOverrides: Partial<Record<StandardChargeColumnId, Major>>;
  /** A column that the engine does not own keeps the order's stored amount. */
  columns: StandardChargeColumns;
  chargesJson: string;
}

/** Resolves an order's charges with the definitions now configured. */
export function buildAppliedCharges(request: Omit<ChargeRequest, 'definitions'>): ChargeResolution {
  return resolveOrderCharges({ ...request, definitions: getChargeDefinitions() });
}

/** The charges of a stored order at a new subtotal and discount; null when the engine does not apply to it. */
export function resolveEngineCharges(order: ChargedOrder, subtotal: Major, discount: Major): EngineChargeUpdate | null {
  const { charges, columns, configured, ownsServiceChargeColumn, ownsPackagingChargeColumn } = buildAppliedCharges({
    orderType: String(order.type),
    subtotal,
    discountAmount: discount,
    currency: getTenantCurrency(),
    existingBreakdown: order.charges_breakdown,
  });
  if (!configured && !ownsServiceChargeColumn && !ownsPackagingChargeColumn) return null;

  const chargeColumnOverrides = {
    ...(ownsServiceChargeColumn && { service_charge: columns.service_charge }),
    ...(ownsPackagingChargeColumn && { packaging_charge: columns.packaging_charge }),
  };
  return {
    appliedCharges: charges,
    ownsServiceChargeColumn,
    ownsPackagingChargeColumn,
    chargeColumnOverrides,
    columns: {
      service_charge: chargeColumnOverrides.service_charge ?? order.service_charge ?? 0,
      packaging_charge: chargeColumnOverrides.packaging_charge ?? order.packaging_charge ?? 0,
      other_charges: columns.other_charges,
    },
    chargesJson: serializeAppliedCharges(charges),
  };
}

/** The same update for an order that has lost its last line and is cancelled: not even a fixed charge is due. */
export function withoutCharges(update: EngineChargeUpdate): EngineChargeUpdate {
  const chargeColumnOverrides = {
    ...(update.ownsServiceChargeColumn && { service_charge: 0 }),
    ...(update.ownsPackagingChargeColumn && { packaging_charge: 0 }),
  };
  return {
    ...update,
    appliedCharges: [],
    chargeColumnOverrides,
    columns: { ...update.columns, ...chargeColumnOverrides, other_charges: 0 },
    chargesJson: serializeAppliedCharges([]),
  };
}

/**
 * The order as it must be priced once it becomes a takeaway. Its old charges and the cashier's choices are removed. The
 * columns that those charges filled are cleared, or they would count as typed-in amounts on top of the new charges.
 */
export function asTakeaway<Order extends ChargedOrder>(order: Order): Order {
  const applied = parseAppliedCharges(order.charges_breakdown);
  const filled = STANDARD_CHARGE_COLUMN_IDS.filter((column) => applied.some(({ id }) => id === column));
  const cleared = Object.fromEntries(filled.map((column) => [column, 0]));
  return { ...order, ...cleared, type: 'takeaway', charges_breakdown: null };
}
