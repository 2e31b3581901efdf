/** Readers of the dates, amounts and reasons that the cash routes are sent. */

import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { hasDateForm, isValidBusinessDate } from '../../rules/business-date.ts';
import { isOneOf } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { MAX_MOVEMENT_REASON_LENGTH } from './movement-store.ts';
import { MOVEMENT_TYPES, type MovementType } from './records.ts';

/** Refuses with a code by which the till picks its own wording. */
export function refuseCash(status: number, message: string, displayCode: string): never {
  return refuse(status, message, {}, { displayCode });
}

/** A real date that is not after the store's current business date. */
export function validateBusinessDate(raw: unknown): string {
  if (!hasDateForm(raw)) {
    refuseCash(400, 'business_date must use YYYY-MM-DD format', 'business_date_invalid');
  }
  if (!isValidBusinessDate(raw)) {
    refuseCash(400, 'business_date is not a real calendar date', 'business_date_invalid');
  }
  if (raw > currentBusinessDate()) refuseCash(400, 'business_date cannot be in the future', 'future_business_date');
  return raw;
}

/** An amount of a movement or a day close. */
export function validateCents(raw: unknown, field: string, allowZero = true): Minor {
  const minimum = allowZero ? 0 : 1;
  if (typeof raw !== 'number' || !Number.isInteger(raw))
    refuseCash(400, `${field} must be an integer`, 'amount_invalid');
  if (raw < minimum) refuseCash(400, `${field} must be >= ${minimum}`, 'amount_invalid');
  if (!Number.isSafeInteger(raw)) refuseCash(400, `${field} is out of range`, 'amount_invalid');
  return raw;
}

/** An amount counted when a shift opens or closes. */
export function validateShiftCents(raw: unknown, field: string, displayCode: string): Minor {
  if (typeof raw === 'number' && Number.isSafeInteger(raw) && raw >= 0) return raw;
  return refuseCash(400, `${field} must be an integer number of cents >= 0`, displayCode);
}

export function validateMovementType(raw: unknown): MovementType {
  return isOneOf(MOVEMENT_TYPES, raw) ? raw : refuseCash(400, 'movement_type is invalid', 'movement_type_invalid');
}

export function validateMovementReason(raw: unknown, required: boolean): string | null {
  const given = raw ?? '';
  if (typeof given !== 'string') refuseCash(400, 'reason must be a string', 'reason_invalid');
  const reason = given.trim();
  if (!reason && required) refuseCash(400, 'reason is required', 'reason_required');
  if (reason.length > MAX_MOVEMENT_REASON_LENGTH) refuseCash(400, 'reason is too long', 'reason_too_long');
  return reason || null;
}
