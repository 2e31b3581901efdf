/*
 * Turns a stock movement entered by hand into a ledger entry and a new stock level, and reads the
 * ledger back with names joined in. The raw fields are checked, the quantity becomes a signed
 * delta in the supply's base unit, and a receipt with a cost also yields a new average cost. The
 * ledger module then does the writing. The current stock is read first and the delta is worked out
 * from it, so reading and writing must share one transaction. The saved row is reread through the
 * same SELECT that the listing uses, so both return one shape.
 */
import { withTxn } from '../../db/connection.ts';
import { containsPattern } from '../../db/like.ts';
import type { SupplyMovementRow, SupplyRow } from '../../db/rows/stock.ts';
import { one, sql } from '../../db/sql.ts';
import { type Fields, isOneOf, toText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { costDecimal, roundCurrencyCost, roundUnitCost, weightedUnitCost } from '../../rules/stock/costs.ts';
import { assertSupplyUnit, convertEnteredQuantity, roundQuantity, type SupplyUnit } from '../../rules/stock/units.ts';
import { resolveDbCurrencyFractionDigits } from './currency-digits.ts';
import { SupplyServiceError } from './errors.ts';
import {
  type Filter,
  type LedgerPage,
  type Paging,
  readLedgerPage,
  readPaging,
  readQueryText,
} from './ledger-pages.ts';
import { getSupply } from './supplies.ts';
import { applySupplyStockChange, type MovementOrigin, type SupplyStockChange } from './supply-ledger.ts';
import { isCostGiven, normalizeUnitCostInBase, readCost, readQuantity } from './supply-numbers.ts';

const ENTERED_TYPES = ['receive', 'count', 'adjustment', 'waste'] as const;
/**
 * The listing can filter on the recipe types too, while entry by hand refuses them.
 */
const MOVEMENT_TYPES = [...ENTERED_TYPES, 'recipe_depletion', 'recipe_restore'] as const;
/**
 * Counted after trimming: 500 characters pass, 501 are refused.
 */
const MAX_REASON_LENGTH = 500;

/** What the supplies API adds to the refusal of a query value. */
export const QUERY_INVALID = { code: 'query_invalid' };

type EnteredType = (typeof ENTERED_TYPES)[number];

export interface SupplyMovement extends SupplyMovementRow {
  supply_name: string;
  actor_name: string | null;
  order_number: string | null;
  order_item_name: string | null;
  order_item_quantity: number | null;
}

/** A movement as somebody entered it; the unknown values are checked here. */
export interface EnteredMovement extends MovementOrigin {
  readonly supplyId: string;
  readonly movementType: EnteredType;
  /** The amount received or wasted, the signed amount of an adjustment, or the stock that a count found. */
  readonly quantity: unknown;
  /**
   * Left out, it means the base unit. A null is not treated as left out and goes to the unit
   * check.
   */
  readonly unit?: unknown;
  /** The price of one entered unit. */
  readonly unitCost?: unknown;
  /**
   * What was paid for the whole batch. Without a unit cost, the unit cost is derived from it.
   */
  readonly totalCost?: unknown;
  readonly reason?: unknown;
}

export interface SupplyMovementQuery extends Paging {
  readonly supplyId?: string;
  readonly movementType?: string;
  readonly search?: string;
}

// The cast reads the leading digits, and so finds the line in "17" and in "17:<time>" alike.
const SELECT = `
  SELECT m.id, m.supply_id, s.name AS supply_name, m.quantity_delta, m.movement_type, m.unit, m.stock_after, m.unit_cost,
    m.total_cost, m.unit_cost_after, m.reason, m.actor_user_id, u.name AS actor_name, m.reference_type, m.reference_id,
    m.created_at, o.order_number, i.product_name AS order_item_name, i.quantity AS order_item_quantity
  FROM supply_movements m
  LEFT JOIN supplies s ON s.id = m.supply_id
  LEFT JOIN users u ON u.id = m.actor_user_id
  LEFT JOIN order_items i ON m.reference_type = 'order_item' AND i.id = CAST(m.reference_id AS INTEGER)
  LEFT JOIN orders o ON o.id = i.order_id`;

const SEARCHED_COLUMNS = ['s.name', 'm.reason', 'u.name', 'o.order_number', 'i.product_name'];
/**
 * One placeholder for each column, so the pattern must be bound as many times as there are
 * columns. The escape character has to agree with the one containsPattern puts into the pattern.
 */
const SEARCH = SEARCHED_COLUMNS.map((column) => `${column} LIKE ? ESCAPE '!'`).join(' OR ');

/** Records a movement that staff typed in. Recipe movements never come this way. */
export function recordSupplyMovement(supplyId: string, input: Fields, actorUserId: string): SupplyMovement {
  const { movement_type: movementType, quantity, unit, unit_cost: unitCost, total_cost: totalCost, reason } = input;
  if (!isOneOf(ENTERED_TYPES, movementType)) {
    throw invalid(`movement_type must be one of: ${ENTERED_TYPES.join(', ')}`, 'movement_type_invalid');
  }
  return withTxn(() =>
    recordSupplyMovementInTxn({ supplyId, movementType, quantity, unit, unitCost, totalCost, reason, actorUserId }),
  );
}

/**
 * For callers that already hold a transaction. The ledger call is the first write here, so an
 * entry refused by the checks above it leaves stock and ledger as they were.
 */
export function recordSupplyMovementInTxn(entered: EnteredMovement): SupplyMovement {
  const { movementType, actorUserId, referenceType, referenceId, createdAt } = entered;
  const supply = getSupply(entered.supplyId);
  if (!actorUserId) throw new SupplyServiceError(400, 'actor_user_id is required');
  const quantity = readQuantity(entered.quantity, 'quantity', 'movement_quantity_invalid');
  const unit = entered.unit === undefined ? supply.base_unit : assertSupplyUnit(entered.unit);
  const reason = readReason(entered.reason, movementType);
  // Blank cost fields count as absent, so a form may send them with a waste or a count. A zero is
  // a given cost: a free receipt pulls the average down.
  const costed = isCostGiven(entered.unitCost) || isCostGiven(entered.totalCost);
  if (costed && movementType !== 'receive') {
    throw invalid('Purchase cost can only be recorded on receive movements', 'cost_invalid');
  }
  const quantityDelta = deltaOf(supply, movementType, quantity, unit);

  // Without a cost the spread adds nothing. unitCostAfter then stays undefined, and the ledger
  // keeps the supply's present cost; passing null would erase it.
  const { movementId } = applySupplyStockChange({
    supplyId: supply.id,
    quantityDelta,
    movementType,
    ...(costed && priceBatch(supply, entered, { quantity, unit, quantityDelta })),
    reason,
    actorUserId,
    referenceType,
    referenceId,
    createdAt,
  });
  return one(sql<SupplyMovement>(`${SELECT} WHERE m.id = ?`).get(movementId));
}

export function readSupplyMovementQuery(query: Fields): SupplyMovementQuery {
  const supplyId = readQueryText(query, 'supply_id', QUERY_INVALID);
  const movementType = readQueryText(query, 'movement_type', QUERY_INVALID);
  if (movementType && !isOneOf(MOVEMENT_TYPES, movementType)) {
    throw new SupplyServiceError(400, 'movement_type is invalid', undefined, 'movement_type_invalid');
  }
  const search = readQueryText(query, 'search', QUERY_INVALID);
  return { supplyId, movementType, search, ...readPaging(query, QUERY_INVALID) };
}

export function listSupplyMovements(query: SupplyMovementQuery): LedgerPage<SupplyMovement> {
  const pattern = query.search ? containsPattern(query.search) : undefined;
  const filters: Filter[] = [
    ['m.supply_id = ?', query.supplyId],
    ['m.movement_type = ?', query.movementType],
    [SEARCH, ...SEARCHED_COLUMNS.map(() => pattern)],
  ];
  return readLedgerPage('supply_movements', SELECT, filters, query);
}

/**
 * Blank text is stored as null for a receipt or a count, but refused for an adjustment or waste.
 */
function readReason(value: unknown, type: EnteredType): string | null {
  const reason = toText(value ?? '').trim();
  if (!reason && (type === 'adjustment' || type === 'waste')) {
    throw invalid('reason is required for adjustment and waste movements', 'movement_reason_required');
  }
  if (reason.length > MAX_REASON_LENGTH) throw invalid('reason is too long', 'movement_reason_too_long');
  return reason || null;
}

/**
 * Gives the signed change in the base unit. With 10 in stock, a count of 8 gives -2, a receipt of
 * 8 gives +8 and a waste of 8 gives -8; an adjustment keeps the sign it was entered with.
 */
function deltaOf(supply: SupplyRow, type: EnteredType, quantity: number, unit: SupplyUnit): number {
  const inBase = () => convertEnteredQuantity(quantity, unit, supply.base_unit);
  if (type === 'count') {
    // Zero is a valid count, for an empty shelf. A count equal to the stock gives a delta of 0,
    // which the ledger accepts from counts alone.
    if (quantity < 0) throw invalid('count quantity must be non-negative', 'movement_negative');
    // Rounded again because subtracting can leave a binary residue: 0.3 - 0.1 is
    // 0.19999999999999998.
    return roundQuantity(inBase() - supply.stock_quantity);
  }
  if (type === 'adjustment') {
    if (quantity === 0) throw invalid('adjustment quantity must be non-zero', 'movement_zero');
    return inBase();
  }
  if (quantity <= 0) {
    throw invalid(`${type} quantity must be positive`, quantity === 0 ? 'movement_zero' : 'movement_negative');
  }
  return type === 'waste' ? -inBase() : inBase();
}

interface Batch {
  readonly quantity: number;
  readonly unit: SupplyUnit;
  /** The quantity in the base unit. */
  readonly quantityDelta: number;
}

type BatchCosts = Pick<SupplyStockChange, 'unitCost' | 'totalCost' | 'unitCostAfter'>;

/** A unit cost and a total that disagree are both kept: the first moves the average, the second is what was paid. */
function priceBatch(supply: SupplyRow, entered: EnteredMovement, { quantity, unit, quantityDelta }: Batch): BatchCosts {
  // Say 2 are received of a unit that holds 1000 base units, at 5 each: the total is 10 and the
  // base unit costs 0.005. With just a total of 9, the base unit costs 9 / 2000 = 0.0045.
  const price: Major | null = isCostGiven(entered.unitCost) ? readCost(entered.unitCost, 'unit_cost') : null;
  const total = isCostGiven(entered.totalCost)
    ? costDecimal(readCost(entered.totalCost, 'total_cost'))
    : costDecimal(price ?? 0).times(quantity);
  // The total is divided by the base quantity, not the entered one, since the supply's cost is
  // kept per base unit.
  const unitCost =
    price === null ? roundUnitCost(total.div(quantityDelta)) : normalizeUnitCostInBase(price, unit, supply.base_unit);
  return {
    unitCost,
    totalCost: roundCurrencyCost(total, resolveDbCurrencyFractionDigits()),
    unitCostAfter: weightedUnitCost(supply.stock_quantity, supply.unit_cost, quantityDelta, unitCost),
  };
}

/**
 * Passes the code as the third argument, the diagnostic one. The refusal of a movement type in a
 * query passes its code as the fourth instead.
 */
function invalid(message: string, diagnosticCode: string): SupplyServiceError {
  return new SupplyServiceError(400, message, diagnosticCode);
}
