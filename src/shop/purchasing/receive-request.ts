/*
 * Checks the raw fields of a delivery request and brings them into one fixed form. Different ways
 * to say the same thing, such as a missing or an empty supplier, end up equal, which matters
 * because the result is hashed to recognise a repeated request. Bad input throws an error with a
 * code.
 */
import { type Fields, isOneOf, trimmedText } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { isPositive } from '../../rules/stock/pools.ts';
import { enteredNumber } from '../../rules/stock/units.ts';
import { PurchasingServiceError } from '../stock/errors.ts';
import { requireCostCents } from '../stock/purchasing-fields.ts';
import { notAString, readOptionalText } from '../stock/suppliers.ts';

const RECEIVE_PAYMENT_MODES = ['cash', 'later', 'consignment', 'none'] as const;
const PACK_PLACES = 3;

export type ReceivePaymentMode = (typeof RECEIVE_PAYMENT_MODES)[number];

/** A delivery in normalised form. Stored receipts hold a hash of exactly these fields, so they must never change. */
export interface ReceiveRequest {
  readonly packs: number;
  readonly pack_cost_cents: Minor | null;
  readonly paid_from_cash: boolean;
  readonly payment_mode: ReceivePaymentMode;
  readonly supplier_id: string | null;
  readonly note: string | null;
  /** Checked only when an expense is booked. */
  readonly expense_category_id: unknown;
}

export function readReceiveRequest(input: Fields): ReceiveRequest {
  // Rounded before the check, so 0.0004 packs become 0 and are refused.
  const packs = roundToPlaces(enteredNumber(input.packs), PACK_PLACES);
  if (!isPositive(packs)) throw new PurchasingServiceError(400, 'packs must be a positive number', 'packs_invalid');
  // No price is allowed here and stays null; whether the payment mode needs one is checked on
  // receiving.
  const price = input.pack_cost_cents ?? null;
  const pack_cost_cents = price === null ? null : requireCostCents(price, 'pack_cost_cents');
  const payment_mode = resolveReceivePaymentMode(input.payment_mode, input.paid_from_cash);
  // `paid_from_cash` is derived from the mode, not copied from the input, so the two cannot
  // contradict each other.
  return {
    packs,
    pack_cost_cents,
    paid_from_cash: payment_mode === 'cash',
    payment_mode,
    supplier_id: readSupplierId(input.supplier_id ?? ''),
    note: readOptionalText(input.note, 'note'),
    expense_category_id: input.expense_category_id ?? null,
  };
}

/** `paidFromCash` is the older way to say "cash", and is looked at only when no mode is named. */
export function resolveReceivePaymentMode(mode: unknown, paidFromCash: unknown): ReceivePaymentMode {
  if (isOneOf(RECEIVE_PAYMENT_MODES, mode)) return mode;
  if (mode !== undefined && mode !== null) {
    const message = `payment_mode must be one of: ${RECEIVE_PAYMENT_MODES.join(', ')}`;
    throw new PurchasingServiceError(400, message, 'payment_mode_invalid');
  }
  // Null and undefined count as false, but values such as 1 or "true" are refused rather than read
  // as yes.
  if (typeof (paidFromCash ?? false) !== 'boolean') {
    throw new PurchasingServiceError(400, 'paid_from_cash must be true or false', 'paid_from_cash_invalid');
  }
  return paidFromCash ? 'cash' : 'none';
}

function readSupplierId(value: unknown): string | null {
  // An empty text means no supplier, as does a missing field, which the caller turns into one.
  // Spaces alone are an error.
  if (value === '') return null;
  const id = trimmedText(value);
  if (!id) throw notAString('supplier_id');
  return id;
}
