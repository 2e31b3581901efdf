import { getCurrencyFractionDigits } from '../regional/currencies.ts';
import {
  type AppliedCharge,
  parseAppliedCharges,
  type StandardChargeColumnId,
  type StandardChargeColumns,
  toStandardChargeColumns,
} from './breakdown.ts';
import { chargeFactor, percentageMinorUnits, toMinorUnits } from './charge-amounts.ts';
import { type ChargeDefinition, isInForce } from './definitions.ts';

/** The cashier's choices: optional charges waived, and charges that are off by default opted into. */
interface ChargeChoices {
  waivedIds: readonly string[];
  optedInIds: readonly string[];
}

interface ChargedOrder extends Partial<ChargeChoices> {
  definitions: readonly ChargeDefinition[];
  orderType: string;
  /** The sum of the active lines, in major units. */
  subtotal: number;
  /** The order-level discount, in major units. */
  discountAmount: number;
}

/** Choices that are left out are read from `existingBreakdown`; a list that is given, even empty, replaces them. */
export interface ChargeRequest extends ChargedOrder {
  currency: string;
  existingBreakdown?: unknown;
}

export interface ChargeResolution {
  charges: AppliedCharge[];
  columns: StandardChargeColumns;
  /** Whether the engine has anything to record for this order. */
  configured: boolean;
  /** A column the engine does not own keeps the amount typed in when the order was placed. */
  ownsServiceChargeColumn: boolean;
  ownsPackagingChargeColumn: boolean;
}

function applies(definition: ChargeDefinition, orderType: string, optedInIds: readonly string[]): boolean {
  return isInForce(definition, orderType) && (definition.is_default_active || optedInIds.includes(definition.id));
}

/**
 * Prices the charges that fit an order, in list order. The till runs the same calculation for its cart.
 * Exported for the screens.
 */
export function calculateAppliedCharges(order: ChargedOrder & { currencyDecimals?: number }): AppliedCharge[] {
  const { definitions, orderType, waivedIds = [], optedInIds = [] } = order;
  const factor = chargeFactor(order.currencyDecimals);
  const minorUnits = (amount: number) => Math.max(0, toMinorUnits(amount, factor));
  const gross = minorUnits(order.subtotal);
  const basis = { gross, net: Math.max(0, gross - minorUnits(order.discountAmount)) };
  const price = ({ type, value, calculation_basis }: ChargeDefinition) =>
    type === 'percentage' ? percentageMinorUnits(basis[calculation_basis], value) : minorUnits(value);

  return definitions
    .filter((definition) => applies(definition, orderType, optedInIds))
    .map((definition) => {
      const { id, name, type, value, calculation_basis, tax_category_id } = definition;
      const waived = definition.is_optional && waivedIds.includes(id);
      const amount = waived ? 0 : price(definition) / factor;
      const charge = { id, name, type, amount, calculation_basis, waived, tax_category_id };
      return type === 'percentage' ? { ...charge, rate: value } : charge;
    });
}

/** The breakdown is the only record of the cashier's choices, which is how they survive every change to the order. */
function recordedChoices(existing: readonly AppliedCharge[], definitions: readonly ChargeDefinition[]): ChargeChoices {
  const isOffByDefault = (id: string) => definitions.some((each) => each.id === id && !each.is_default_active);
  return {
    waivedIds: existing.filter(({ waived }) => waived === true).map(({ id }) => id),
    optedInIds: existing.map(({ id }) => id).filter(isOffByDefault),
  };
}

/**
 * Prices an order's charges anew. A charge the order already carries stays at its old amount when its definition has
 * since been removed, switched off or narrowed to other order types.
 */
export function resolveOrderCharges(request: ChargeRequest): ChargeResolution {
  const { definitions, orderType } = request;
  const currencyDecimals = getCurrencyFractionDigits(request.currency);
  const existing = parseAppliedCharges(request.existingBreakdown);
  const recorded = recordedChoices(existing, definitions);

  const active = calculateAppliedCharges({
    ...request,
    waivedIds: request.waivedIds ?? recorded.waivedIds,
    optedInIds: request.optedInIds ?? recorded.optedInIds,
    currencyDecimals,
  });
  const retained = existing.filter(
    ({ id }) => !definitions.some((each) => each.id === id && isInForce(each, orderType)),
  );
  const charges = [...active, ...retained];
  // A charge just opted out of is only in `existing`, and its column must still be brought to 0.
  const owns = (column: StandardChargeColumnId) => [...charges, ...existing].some(({ id }) => id === column);

  return {
    charges,
    columns: toStandardChargeColumns(charges, currencyDecimals),
    configured: charges.length > 0,
    ownsServiceChargeColumn: owns('service_charge'),
    ownsPackagingChargeColumn: owns('packaging_charge'),
  };
}

/** The choices to resolve with after the cashier has waived, restored, added or removed one charge. */
export function chargeIdsAfterToggle(change: {
  existingBreakdown: unknown;
  definitions: readonly ChargeDefinition[];
  toggle: { chargeId: string; waived?: boolean; applied?: boolean };
}): ChargeChoices {
  const { chargeId, waived, applied } = change.toggle;
  const recorded = recordedChoices(parseAppliedCharges(change.existingBreakdown), change.definitions);
  const waivedIds = new Set(recorded.waivedIds);
  const optedInIds = new Set(recorded.optedInIds);

  if (applied === false) {
    waivedIds.delete(chargeId);
    optedInIds.delete(chargeId);
  }
  if (applied === true) optedInIds.add(chargeId);
  if (waived === true) waivedIds.add(chargeId);
  if (waived === false) waivedIds.delete(chargeId);
  return { waivedIds: [...waivedIds], optedInIds: [...optedInIds] };
}
