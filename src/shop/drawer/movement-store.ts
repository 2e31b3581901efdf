/** Drawer money other than sales and refunds. It is written on one path, which refuses a day that has been closed. */
import type { CashDrawerMovementRow } from '../../db/rows/cash.ts';
import { insertRow, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import type { MovementType } from './records.ts';
import { ownedByShift } from './shift-ownership.ts';

export const MAX_MOVEMENT_REASON_LENGTH = 500;

const DAY_CLOSED = 'This day is already closed';

/**
 * The left joins keep a movement in the list when it has no voider or when a user's row is gone;
 * the name is then null.
 */
const SELECT_LISTED = `
  SELECT m.*, creator.name AS created_by_name, voider.name AS voided_by_name
  FROM cash_drawer_movements AS m
  LEFT JOIN users AS creator ON creator.id = m.created_by
  LEFT JOIN users AS voider ON voider.id = m.voided_by`;

const NEWEST_FIRST = 'AND (@includeVoided OR m.voided_at IS NULL) ORDER BY m.created_at DESC, m.id DESC';

export interface MovementInput {
  readonly businessDate: string;
  readonly movementType: MovementType;
  readonly amountCents: Minor;
  readonly reason: string | null;
  readonly createdBy: string;
  readonly cashSessionId: number | null;
}

export interface ListedMovement extends CashDrawerMovementRow {
  created_by_name: string | null;
  voided_by_name: string | null;
}

/**
 * Each total is a plain sum of stored amounts, without a sign for direction. Whoever combines them
 * must subtract the pay-outs and safe drops.
 */
export interface MovementTotals {
  openingFloatCents: Minor;
  payInCents: Minor;
  payOutCents: Minor;
  safeDropCents: Minor;
}

/**
 * Only a closure with the scope 'day' counts, so closing a shift leaves its day open for
 * movements.
 */
export function closedDayExists(businessDate: string): boolean {
  return sqlValue<1>("SELECT 1 FROM cash_closures WHERE scope = 'day' AND business_date = ?").get(businessDate) === 1;
}

/** Throws the closed-day refusal that payments, shifts and the drawer's routes share. */
export function assertDayOpen(businessDate: string): void {
  if (closedDayExists(businessDate)) throw dayAlreadyClosed();
}

export function dayAlreadyClosed(): Refusal {
  return new Refusal(409, DAY_CLOSED, {}, { displayCode: 'day_already_closed' });
}

/** Gives the new row's id. The caller owns the transaction, the amount's validity and the shift gate. */
export function insertCashDrawerMovement(input: MovementInput, createdAt = now()): number {
  // This refusal carries its code in the details, unlike the shared one with a display code. A
  // caller that wants the shared one must call `assertDayOpen` first, as `recordMovement` does.
  if (closedDayExists(input.businessDate)) throw new Refusal(409, DAY_CLOSED, { code: 'day_closed' });
  if (input.reason !== null && input.reason.length > MAX_MOVEMENT_REASON_LENGTH) {
    throw new Refusal(400, 'reason is too long');
  }
  return insertRow<CashDrawerMovementRow>('cash_drawer_movements', {
    business_date: input.businessDate,
    movement_type: input.movementType,
    amount_cents: input.amountCents,
    reason: input.reason,
    created_by: input.createdBy,
    created_at: createdAt,
    cash_session_id: input.cashSessionId,
  });
}

/**
 * Null means that no active float is recorded, which differs from a recorded float of 0. Voided
 * floats are ignored.
 */
export function activeOpeningFloatCents(businessDate: string): Minor | null {
  const float = sqlValue<Minor>(
    `SELECT amount_cents FROM cash_drawer_movements
     WHERE business_date = ? AND movement_type = 'opening_float' AND voided_at IS NULL`,
  );
  return float.get(businessDate) ?? null;
}

/**
 * A float of 0 counts as recorded, so it blocks a second one until it is voided.
 */
export function hasOpeningFloat(businessDate: string): boolean {
  return activeOpeningFloatCents(businessDate) !== null;
}

/**
 * Finds voided movements too, which lets `voidMovement` tell an unknown id from a movement voided
 * earlier.
 */
export function findMovement(id: number): ListedMovement | undefined {
  return sql<ListedMovement>(`${SELECT_LISTED} WHERE m.id = ?`).get(id);
}

/**
 * Voided rows are included by default, as a listing needs. Pass `includeVoided: false` when the
 * rows are to be summed.
 */
export function listCashDrawerMovements(businessDate: string, { includeVoided = true } = {}): ListedMovement[] {
  return sql<ListedMovement>(`${SELECT_LISTED} WHERE m.business_date = @businessDate ${NEWEST_FIRST}`).all({
    businessDate,
    includeVoided: Number(includeVoided),
  });
}

export function listCashDrawerMovementsForSession(
  sessionId: number,
  start: string,
  end: string,
  { includeVoided = true } = {},
): ListedMovement[] {
  // Rows are chosen by the shift that owns them, not by business date, so the result can span more
  // than one date.
  const owned = ownedByShift('m.cash_session_id', 'm.created_at');
  return sql<ListedMovement>(`${SELECT_LISTED} WHERE ${owned} ${NEWEST_FIRST}`).all({
    sessionId,
    start,
    end,
    includeVoided: Number(includeVoided),
  });
}

/** Totals of active movements. A shift's float is on its own row, so its figures leave the day's float out. */
export function sumCashMovements(
  movements: readonly Pick<CashDrawerMovementRow, 'movement_type' | 'amount_cents'>[],
  withoutOpeningFloats: boolean,
): MovementTotals {
  // Does not look at `voided_at`, so the caller must leave voided rows out. A pay-in of 500 and a
  // pay-out of 200 give totals of 500 and 200, not a net 300.
  const total = (type: MovementType) => sumOf(movements, (row) => (row.movement_type === type ? row.amount_cents : 0));
  return {
    openingFloatCents: withoutOpeningFloats ? 0 : total('opening_float'),
    payInCents: total('pay_in'),
    payOutCents: total('pay_out'),
    safeDropCents: total('safe_drop'),
  };
}
