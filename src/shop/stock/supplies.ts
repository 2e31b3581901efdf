/*
 * Creates, changes, lists and soft-deletes supplies, keeping each unit cost per base unit. Input
 * is read and checked before the row is written. Stock is never set from a request directly: a new
 * row starts at zero, and its opening stock is booked through `applySupplyStockChange`, the same
 * way that recipes move stock. A unit cost comes from the request or, failing that, from the pack
 * price.
 */
import { withTxn } from '../../db/connection.ts';
import type { SupplyRow } from '../../db/rows/stock.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { costDecimal, costPerUnitOfPack, roundCurrencyCost, roundUnitCost } from '../../rules/stock/costs.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';
import { assertSupplyUnit, roundQuantity, type SupplyUnit } from '../../rules/stock/units.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';
import { SupplyServiceError } from './errors.ts';
import { prefixedId } from './ids.ts';
import { NO_PURCHASING_FIELDS, resolvePurchasingFields } from './purchasing-fields.ts';
import { applySupplyStockChange, supplyNotFound } from './supply-ledger.ts';
import { isCostGiven, normalizeUnitCostInBase, readCost, readQuantity } from './supply-numbers.ts';

const MAX_NAME_LENGTH = 200;

export interface SupplyFilters {
  readonly includeInactive: boolean;
  readonly lowStockOnly: boolean;
  /** `%` and `_` act as wildcards. */
  readonly search?: string;
}

/**
 * Inactive supplies are found; deleted ones give a 404.
 */
export function getSupply(id: string): SupplyRow {
  const supply = sql<SupplyRow>('SELECT * FROM supplies WHERE id = ? AND deleted_at IS NULL').get(id);
  if (!supply) throw supplyNotFound();
  return supply;
}

export function listSupplies({ includeInactive, lowStockOnly, search = '' }: SupplyFilters) {
  // A null threshold makes the comparison null, which COALESCE turns into "not low"; stock equal
  // to its threshold is low. The flags are bound as 0 or 1, so 1 for `includeInactive` switches
  // off the test for active rows, and 0 for `lowStockOnly` switches off the test for low stock.
  return sql<SupplyRow & { is_low_stock: number }>(
    `SELECT *, COALESCE(stock_quantity <= low_stock_threshold, 0) AS is_low_stock FROM supplies
     WHERE deleted_at IS NULL AND (? OR is_active = 1) AND (NOT ? OR is_low_stock) AND name LIKE ?
     ORDER BY name COLLATE NOCASE`,
  ).all(Number(includeInactive), Number(lowStockOnly), `%${search}%`);
}

export function createSupply(input: Fields, actorUserId: string): SupplyRow {
  const name = readName(input.name);
  const base_unit = assertSupplyUnit(input.base_unit, 'base_unit');
  const { stock_quantity = 0 } = input;
  const openingStock = roundQuantity(readQuantity(stock_quantity, 'stock_quantity', 'quantity_invalid'));
  const low_stock_threshold = readThreshold(input.low_stock_threshold ?? null);
  const purchasing = resolvePurchasingFields(NO_PURCHASING_FIELDS, input);
  // An entered cost wins; only null falls through to the pack price.
  const unit_cost = readUnitCost(input, base_unit) ?? unitCostFromPackPrice(purchasing);

  const id = prefixedId('sup');
  const timestamp = now();
  // The row and its opening movement share one transaction, so a booking that throws, for example
  // for want of an actor, does not leave a supply without its opening stock.
  return withTxn(() => {
    insertRow<SupplyRow>('supplies', {
      id,
      name,
      base_unit,
      stock_quantity: 0,
      low_stock_threshold,
      unit_cost,
      is_active: input.is_active === false ? 0 : 1,
      ...purchasing,
      created_at: timestamp,
      updated_at: timestamp,
    });
    // A quantity that rounded to zero books nothing. The booking takes the stored row, for its
    // unit cost and creation time.
    if (openingStock !== 0) bookOpeningStock(getSupply(id), openingStock, actorUserId);
    // Read again, because the booking changes the stock.
    return getSupply(id);
  });
}

/** An absent field keeps its value. The base unit never changes, and the stock only through the ledger. */
export function updateSupply(id: string, input: Fields): SupplyRow {
  const supply = getSupply(id);
  const name = input.name === undefined ? undefined : readName(input.name);
  const threshold = input.low_stock_threshold === undefined ? undefined : readThreshold(input.low_stock_threshold);
  // Read in the stored base unit, since a `base_unit` in the request is ignored.
  const enteredCost = readUnitCost(input, supply.base_unit);
  const purchasing = resolvePurchasingFields(supply, input);
  // For `unit_cost`, null clears it, an entered cost replaces it, and otherwise the stored one
  // stays. A new pack price fills it only when none is stored: a stored cost of 0.5 remains 0.5
  // whatever the new pack costs. `is_active` goes by truthiness here, so 0 switches a supply off,
  // whereas `createSupply` does so only for false.
  updateRow<SupplyRow>('supplies', id, {
    name,
    low_stock_threshold: threshold,
    unit_cost: input.unit_cost === null ? null : (enteredCost ?? supply.unit_cost ?? unitCostFromPackPrice(purchasing)),
    is_active: input.is_active === undefined ? undefined : Number(Boolean(input.is_active)),
    ...purchasing,
    updated_at: now(),
  });
  return getSupply(id);
}

/** The row stays, so that its ledger rows always find their supply. */
export function softDeleteSupply(id: string): void {
  // Called only for its 404 on an unknown or already deleted supply.
  getSupply(id);
  // A recipe that named a deleted supply could not be saved again, because `readIngredient`
  // refuses such a supply.
  if (sqlValue<1>('SELECT 1 FROM recipe_items WHERE supply_id = ?').get(id)) {
    throw new SupplyServiceError(409, 'Cannot delete a supply used by a recipe', undefined, 'recipe_linked');
  }
  const timestamp = now();
  updateRow<SupplyRow>('supplies', id, { deleted_at: timestamp, updated_at: timestamp });
}

function bookOpeningStock(supply: SupplyRow, quantity: number, actorUserId: string): void {
  if (!actorUserId) throw new SupplyServiceError(400, 'actor_user_id is required for opening stock');
  // A negative opening balance is booked without a cost.
  const unitCost = quantity > 0 ? supply.unit_cost : null;
  // Multiplied exactly and rounded only when booked: 20 units at 0.15 give 3.
  const total = unitCost === null ? null : costDecimal(quantity).times(unitCost);
  // Dated with the supply's own creation time, so the opening movement does not appear later than
  // the supply.
  applySupplyStockChange({
    supplyId: supply.id,
    quantityDelta: quantity,
    movementType: 'adjustment',
    unitCost,
    totalCost: total && roundCurrencyCost(total, resolveDbCurrencyFractionDigits()),
    reason: 'Opening balance',
    actorUserId,
    referenceType: 'opening_balance',
    referenceId: supply.id,
    createdAt: supply.created_at,
  });
}

function readName(value: unknown): string {
  const name = toText(value ?? '').trim();
  if (!name) throw new SupplyServiceError(400, 'name is required', 'name_required');
  if (name.length > MAX_NAME_LENGTH) throw new SupplyServiceError(400, 'name is too long', 'name_too_long');
  return name;
}

function readThreshold(value: unknown): number | null {
  if (value === null) return null;
  const threshold = readQuantity(value, 'low_stock_threshold', 'threshold_invalid');
  // Tested before rounding, so a tiny negative threshold is refused and not turned into 0.
  if (threshold < 0) throw new SupplyServiceError(400, 'low_stock_threshold must be non-negative', 'threshold_invalid');
  return roundQuantity(threshold);
}

/**
 * Null means that no cost was given, which lets the callers fall back. Without `unit_cost_unit`
 * the cost is per base unit; if it is per a unit that holds 1000 base units, 12 becomes 0.012.
 */
function readUnitCost({ unit_cost, unit_cost_unit }: Fields, baseUnit: SupplyUnit): Major | null {
  if (!isCostGiven(unit_cost)) return null;
  const cost = readCost(unit_cost, 'unit_cost');
  return normalizeUnitCostInBase(cost, assertSupplyUnit(unit_cost_unit ?? baseUnit, 'unit_cost_unit'), baseUnit);
}

function unitCostFromPackPrice({ last_pack_cost_cents, pack_size }: PurchasingFields): Major | null {
  if (last_pack_cost_cents === null) return null;
  return roundUnitCost(costPerUnitOfPack(last_pack_cost_cents, pack_size, resolveDbCurrencyFractionDigits()));
}
