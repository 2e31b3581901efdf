/** The request that a till sends to edit a line, and the hash by which a retry is recognised. */
import { type Fields, isList, isRecord, isSafeInteger, toNumber, toText, trimmedText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { requestHash } from '../orders/idempotency.ts';
import type { LinePath } from './order-gates.ts';

const MAX_REASON_LENGTH = 200;

/** A quantity is the line's new total. */
type LineChange = { kind: 'quantity'; quantity: number } | { kind: 'replacement'; replacement: Fields };

/**
 * expectedVersion is the edit version the till last saw. The edit compares it with the current one
 * and refuses when they differ.
 */
export type LineEdit = LineChange & { expectedVersion: number; reason: string };

/**
 * Checks the version, then the kind of change, then the reason. A reason left out becomes an empty
 * string, while an explicit null is refused because it is not a string.
 */
export function readLineEdit(body: Fields): LineEdit {
  const { expected_edit_version: expectedVersion, quantity, replacement, reason = '' } = body;
  if (!isSafeInteger(expectedVersion) || expectedVersion < 0) {
    throw new Refusal(400, 'expected_edit_version must be a non-negative integer');
  }
  // The two tests are equal when both fields are sent or neither is, and both cases are refused.
  // With only a quantity of 2 they are false and true, so the request passes.
  if ((quantity === undefined) === (replacement === undefined)) {
    throw new Refusal(400, 'Provide either quantity or replacement');
  }
  if (typeof reason !== 'string' || reason.length > MAX_REASON_LENGTH) {
    throw new Refusal(400, `reason must be a string of at most ${MAX_REASON_LENGTH} characters`);
  }
  return { ...readChange(body), expectedVersion, reason };
}

function readChange({ quantity: sent, replacement }: Fields): LineChange {
  if (sent === undefined) {
    return isRecord(replacement)
      ? { kind: 'replacement', replacement }
      : refuse(400, 'replacement must be an item object');
  }
  // The conversion can yield NaN, which the finite check refuses together with infinity. Zero is
  // refused too, so an edit cannot stand in for a removal. Fractions pass here.
  const quantity = toNumber(sent);
  if (!Number.isFinite(quantity) || quantity <= 0) throw new Refusal(400, 'quantity must be a positive number');
  return { kind: 'quantity', quantity };
}

/** The hash is stored, so the keys and their order must never change. */
export function buildOrderItemEditRequestHash({ orderId, itemId }: LinePath, edit: LineEdit): string {
  // The field that does not belong to the edit's kind is sent as null, so the shape stays the same
  // for both kinds. The reason is trimmed, and a blank one counts as none, so stray spaces do not
  // make a retry look like a different request.
  return requestHash({
    operation: 'order.item.edit',
    order_id: orderId,
    item_id: itemId,
    expected_edit_version: edit.expectedVersion,
    kind: edit.kind,
    quantity: edit.kind === 'quantity' ? edit.quantity : null,
    replacement: edit.kind === 'replacement' ? normalizeReplacementForHash(edit.replacement) : null,
    reason: edit.reason.trim() || null,
  });
}

/**
 * Brings equivalent replacements to one form. A variant_id that is missing and one that is null
 * give the same value, and blank instructions count as none. Only the fields named here enter the
 * hash, so a new field that changes the result has to be added.
 */
function normalizeReplacementForHash(replacement: Fields): object {
  return {
    product_id: toText(replacement.product_id ?? ''),
    quantity: toNumber(replacement.quantity),
    variant_id: replacement.variant_id ?? null,
    variant_selection: replacement.variant_selection ?? null,
    modifier_selection: replacement.modifier_selection ?? null,
    special_instructions: trimmedText(replacement.special_instructions) || null,
    addons: isList(replacement.addons) ? replacement.addons.map(normalizeAddon) : null,
  };
}

/**
 * A missing quantity counts as 1, but a missing price stays null, so it remains distinct from a
 * price of 0. Entries that are not records pass through unchanged.
 */
function normalizeAddon(addon: unknown): unknown {
  if (!isRecord(addon)) return addon;
  const { id = null, name = null, price, quantity } = addon;
  return { id, name, price: price == null ? null : toNumber(price), quantity: toNumber(quantity ?? 1) };
}
