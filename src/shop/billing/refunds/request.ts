/** Reads a till's request for a refund. */
import { sha256Hex } from '../../../platform/digest.ts';
import { type Fields, toText } from '../../../rules/fields.ts';
import type { Minor } from '../../../rules/money.ts';
import { refuse } from '../../../rules/refusal.ts';
import { isAmount } from '../../../rules/tax/records.ts';
import { getTenantCurrency } from '../../settings/regional.ts';
import { readTenderAmount } from '../tender-amounts.ts';

/**
 * Checks the shape of the request body and turns it into a RefundRequest, leaving the method and
 * PIN untouched for later steps. readRefundRequest runs the field readers in turn, and the first
 * failure ends the reading. It finishes with a hash over the body's own values and the resolved
 * approver, which identifies the request when it is sent again.
 */
const MAX_REASON_LENGTH = 500;

export interface RefundRequest {
  /** As sent. */
  readonly billId: unknown;
  /** Null for a refund of the bill as a whole. */
  readonly orderItemId: number | null;
  /** Optional for the refund of a line. */
  readonly amountCents: Minor | undefined;
  /** As sent; it is validated with the preconditions. */
  readonly method: unknown;
  readonly reason: string | null;
  readonly shiftId: string | null;
  readonly restock: boolean;
  /**
   * Never empty, because readApprover rejects a request that names nobody.
   */
  readonly approverId: string;
  readonly pin: unknown;
  /** Covers everything but the PIN, so that a resent request is recognised whatever PIN it carries. */
  readonly requestHash: string;
}

/**
 * The return type never lets callers use it after ?? or || and lets the compiler narrow a value
 * after the check.
 */
export function rejectRefund(status: number, displayCode: string, message: string, fields?: Fields): never {
  return refuse(status, message, fields, { displayCode });
}

export function readRefundRequest(body: Fields): RefundRequest {
  const { bill_id: billId, restock } = body;
  // Undefined, null and the empty string count as missing. A value such as 0 passes here and is
  // left to the bill lookup.
  if ((billId ?? '') === '') rejectRefund(400, 'bill_id_required', 'bill_id is required');
  const orderItemId = readLineId(body.order_item_id);
  const amountCents = refundAmountMinorUnits(body.amount, orderItemId);
  // A text such as "true" is refused, because both the flag and the hash would otherwise treat it
  // as no restock.
  if (restock !== undefined && typeof restock !== 'boolean') refuse(400, 'restock must be true or false');
  const reason = readText(body, 'reason');
  if (reason && reason.length > MAX_REASON_LENGTH) rejectRefund(400, 'reason_too_long', 'reason is too long');
  const shiftId = readText(body, 'shift_id');
  const approverId = readApprover(body);
  return {
    billId,
    orderItemId,
    amountCents,
    method: body.method,
    reason,
    shiftId,
    restock: restock === true,
    approverId,
    pin: body.override_pin,
    requestHash: refundRequestHash(body, approverId),
  };
}

function readLineId(value: unknown): number | null {
  if (value === undefined || value === null) return null;
  // The integer test comes on top of isAmount, so 12.5 is rejected rather than rounded to some
  // other line.
  if (isAmount(value) && Number.isSafeInteger(Number(value))) return Number(value);
  return rejectRefund(400, 'order_item_id_invalid', 'order_item_id must be an integer');
}

function refundAmountMinorUnits(value: unknown, orderItemId: number | null): Minor | undefined {
  const currency = getTenantCurrency();
  // Only an absent amount counts as not given; an explicit null goes on to readTenderAmount.
  if (value !== undefined) return readTenderAmount(value, currency, 'Refund amount', 'amount_invalid');
  if (orderItemId === null) rejectRefund(400, 'amount_required', 'amount is required unless order_item_id is given');
  return undefined;
}

function readText(body: Fields, field: string): string | null {
  const value = body[field] ?? '';
  if (typeof value !== 'string' && typeof value !== 'number') refuse(400, `${field} must be a string`);
  // The number 42 becomes "42", and 0 becomes "0", which is kept because a non-empty string is
  // truthy. Only empty text becomes null.
  return String(value) || null;
}

function readApprover({ approver_id, manager_id }: Fields): string {
  // Either field may name the approver. Trimming comes before the comparison, so stray spaces
  // cause no conflict, and text of only spaces counts as absent.
  const [approver, manager] = [approver_id, manager_id].map((id) => toText(id ?? '').trim());
  if (approver && manager && approver !== manager) {
    const message = 'approver_id and manager_id must identify the same approver';
    rejectRefund(400, 'approver_conflict', message, { code: 'APPROVER_CONFLICT' });
  }
  return (
    approver ||
    manager ||
    rejectRefund(400, 'approver_required', 'approver_id is required', { code: 'APPROVER_REQUIRED' })
  );
}

/** Stored hashes must stay repeatable: the members and their order never change. */
function refundRequestHash(body: Fields, approverId: string): string {
  // Values go in as sent, so an amount of 10 and one of "10" give different hashes, while null and
  // an absent field give the same. JSON.stringify leaves out an undefined member, so a restock of
  // false hashes like a request without that field.
  return sha256Hex(
    JSON.stringify({
      billId: toText(body.bill_id),
      order_item_id: body.order_item_id ?? null,
      amount: body.amount ?? null,
      method: body.method ?? null,
      reason: body.reason ?? null,
      shift_id: body.shift_id ?? null,
      approver_id: approverId,
      restock: body.restock === true || undefined,
    }),
  );
}
