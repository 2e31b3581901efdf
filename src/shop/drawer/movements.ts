/** The movements that staff record and void by hand. */

import { withReportedTxn } from '../../db/connection.ts';
import type { CashDrawerMovementRow } from '../../db/rows/cash.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { one, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { completing, Refusal } from '../../rules/refusal.ts';
import { computeDayAggregates, expectedCashFromAggregates } from './aggregates.ts';
import { getOpenSession, openSessionId, requireOpenSessionForCash } from './gate.ts';
import {
  refuseCash,
  validateBusinessDate,
  validateCents,
  validateMovementReason,
  validateMovementType,
} from './input.ts';
import {
  assertDayOpen,
  findMovement,
  hasOpeningFloat,
  insertCashDrawerMovement,
  type ListedMovement,
  listCashDrawerMovements,
  type MovementInput,
} from './movement-store.ts';
import { sessionExpectedCash } from './shift-totals.ts';

type Movement = Omit<MovementInput, 'createdBy' | 'cashSessionId'>;

/**
 * Voided movements are listed as well, with the name of who voided them.
 */
export function listMovementsOfDay(date: unknown): { businessDate: string; movements: ListedMovement[] } {
  const businessDate = validateBusinessDate(date);
  return { businessDate, movements: listCashDrawerMovements(businessDate) };
}

export function recordMovement(body: Fields, createdBy: string): ListedMovement {
  const movement = readMovement(body);
  const isFloat = movement.movementType === 'opening_float';
  const takesCashOut = movement.movementType === 'pay_out' || movement.movementType === 'safe_drop';

  requireOpenSessionForCash();
  if (isFloat) assertNoShiftFloat(movement);
  // Only a literal `true` skips the check; the string "true" or the number 1 does not.
  if (takesCashOut && body.confirm_exceeds_expected !== true) assertDrawerCovers(movement);

  // The day and float checks run in the transaction of the insert, so what they found still holds
  // when the row is written.
  const id = withReportedTxn(() => {
    assertDayOpen(movement.businessDate);
    if (isFloat && hasOpeningFloat(movement.businessDate)) {
      refuseCash(409, 'An opening float is already recorded for this day', 'opening_float_exists');
    }
    return insertCashDrawerMovement({ ...movement, createdBy, cashSessionId: openSessionId() });
  });
  // Read back after the insert, since the listed form also holds the joined staff names.
  return completing(() => one(findMovement(id)));
}

/** A void is final and needs no open shift. */
export function voidMovement(movementId: string, body: Fields, voidedBy: string): ListedMovement {
  const id = Number(movementId);
  // An empty id becomes 0 and "12a" becomes NaN, so both are refused here.
  if (!Number.isInteger(id) || id <= 0) refuseCash(400, 'id must be a positive integer', 'movement_id_invalid');
  const reason = validateMovementReason(body.reason, true);

  withReportedTxn(() => {
    const movement = findMovement(id) ?? refuseCash(404, 'Cash movement not found', 'movement_unavailable');
    if (movement.voided_at) refuseCash(409, 'Cash movement is already voided', 'movement_already_voided');
    // The day checked is the movement's own, not today: once its closure is stored, its figures
    // must not change.
    assertDayOpen(movement.business_date);
    if (sqlValue<1>('SELECT 1 FROM expense_payments WHERE cash_movement_id = ?').get(id)) {
      throw new Refusal(
        409,
        'This movement belongs to an expense payment; reverse the payment from the expense ledger instead',
      );
    }
    // The row stays and is only marked. Totals of active movements then leave it out, and a voided
    // opening float makes room for a new one on that day.
    updateRow<CashDrawerMovementRow>('cash_drawer_movements', id, {
      voided_at: now(),
      voided_by: voidedBy,
      void_reason: reason,
    });
  });
  return completing(() => one(findMovement(id)));
}

/**
 * An opening float may be 0 and needs no reason. The other types need at least 1 minor unit and a
 * reason.
 */
function readMovement(body: Fields): Movement {
  const businessDate = validateBusinessDate(body.business_date);
  const movementType = validateMovementType(body.movement_type);
  const isFloat = movementType === 'opening_float';
  return {
    businessDate,
    movementType,
    amountCents: validateCents(body.amount_cents, 'amount_cents', isFloat),
    reason: validateMovementReason(body.reason, !isFloat),
  };
}

/** A shift reads its float only from its own row, so a second float would be missing from its figures. */
function assertNoShiftFloat({ businessDate }: Movement): void {
  const float = getOpenSession()?.opening_float_cents ?? 0;
  // Only a float for the current business date can clash with the open shift. A shift opened with
  // 0 does not block one either.
  if (float > 0 && businessDate === currentBusinessDate()) {
    throw new Refusal(409, 'The open shift already has an opening float', {
      code: 'shift_float_exists',
      opening_float_cents: float,
    });
  }
}

function assertDrawerCovers({ businessDate, amountCents }: Movement): void {
  const session = getOpenSession();
  // An open shift is measured by its own expected cash up to now, whatever date the movement has.
  // Without a shift, the figures of the movement's business day decide.
  const expected = session
    ? sessionExpectedCash(session, now())
    : expectedCashFromAggregates(computeDayAggregates(businessDate));
  // Taking out exactly the expected cash is allowed: with 10000 expected, 10000 passes and 10001
  // is refused. If the expected cash is 0 or negative, every amount needs the confirmation, since
  // the smallest is 1.
  if (amountCents > expected) {
    throw new Refusal(409, 'The amount is more than the cash expected in the drawer', {
      code: 'exceeds_expected_cash',
      expected_cash_cents: expected,
    });
  }
}
