/** The shape of a cart to be held. It is not priced, and the catalog is consulted only about fractional quantities. */
import { CHARGE_ID_PATTERN, MAX_CHARGE_DEFINITIONS, MAX_CHARGE_ID_LENGTH } from '../../rules/charges/definitions.ts';
import { fieldsOf, isFiniteNumber, isList, isPositiveInteger, isRecord } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { findLiveProduct } from '../catalog/lookups.ts';
import { validateProductQuantity } from '../orders/validation.ts';
import { validateItemNotes, validateOrderNotes } from '../settings/text-limits.ts';

/**
 * Stored carts are measured against this limit too, through isCartSized. Lowering it would make
 * listHeldCarts skip larger carts that were saved before.
 */
const MAX_CART_LINES = 100;
const MAX_LINE_ID_LENGTH = 2048;
const MAX_IDENTIFIER_LENGTH = 128;

export interface Cart {
  tableId: string;
  /** Exactly as the till sent them. */
  items: unknown[];
  customerId: string | null;
  guestCount: number;
  orderNotes: string;
  waivedChargeIds: string[];
  optedInChargeIds: string[];
}

/**
 * The checks run from top to bottom and the first failure refuses the whole cart, so a caller gets
 * either a complete Cart or an exception. Nothing is written here.
 */
export function validateHeldOrderInput(body: unknown): Cart {
  if (!isRecord(body)) refuse(400, 'Request body must be an object');
  // These defaults replace undefined but not null. A null customerId or orderNotes is therefore
  // let through by the checks below, whereas a null guestCount is refused.
  const { tableId, items, customerId = null, guestCount = 1, orderNotes = null } = body;

  // The typeof test is needed besides isIdentifier, which also accepts positive integers; a table
  // id has to be text.
  if (typeof tableId !== 'string' || !isIdentifier(tableId)) refuse(400, 'tableId must be a non-empty string');
  if (!isCartSized(items)) refuse(400, `items must contain between 1 and ${MAX_CART_LINES} items`);
  for (const item of items) validateHeldOrderItem(item);
  if (customerId !== null && !isIdentifier(customerId)) refuse(400, 'customerId must be a valid identifier');
  if (!isPositiveInteger(guestCount)) refuse(400, 'guestCount must be a positive integer');
  if (orderNotes !== null && typeof orderNotes !== 'string') refuse(400, 'orderNotes must be a string');
  validateOrderNotes(orderNotes);

  // Ids and notes are brought to one form here: a customerId of 42 becomes "42", and null notes
  // become empty text.
  return {
    tableId,
    items,
    customerId: customerId === null ? null : String(customerId),
    guestCount,
    orderNotes: orderNotes ?? '',
    waivedChargeIds: sanitizeChargeSelection(body.waivedChargeIds, 'waivedChargeIds'),
    optedInChargeIds: sanitizeChargeSelection(body.optedInChargeIds, 'optedInChargeIds'),
  };
}

export function isCartSized(items: unknown): items is unknown[] {
  return isList(items) && items.length > 0 && items.length <= MAX_CART_LINES;
}

/** The ids are not compared with the configured charges: which of them still apply is decided when the order is placed. */
export function sanitizeChargeSelection(selection: unknown, field: string): string[] {
  // Null and undefined both mean that nothing was selected.
  const ids = selection ?? [];
  if (!isList(ids)) refuse(400, `${field} must be an array of charge ids`);
  // Counted before duplicates are removed, so repeated ids use up the limit as well.
  if (ids.length > MAX_CHARGE_DEFINITIONS)
    refuse(400, `${field} must contain at most ${MAX_CHARGE_DEFINITIONS} charge ids`);
  if (!ids.every(isChargeId)) refuse(400, `${field} must contain valid charge ids`);
  // A Set keeps the first occurrence and its place: a, b, a becomes a, b.
  return [...new Set(ids)];
}

/**
 * Checks one cart line and returns nothing, because the line is kept as it was sent. Any failure
 * throws and with it ends the validation of the cart.
 */
function validateHeldOrderItem(item: unknown): void {
  const { id, product, quantity, addons, special_instructions = '' } = fieldsOf(item);
  const productId = fieldsOf(product).id;

  if (typeof id !== 'string' || !id || id.length > MAX_LINE_ID_LENGTH) {
    refuse(400, 'Each held-order item must have a valid id');
  }
  if (!isIdentifier(productId)) refuse(400, 'Each held-order item must have a valid product');
  if (!isFiniteNumber(quantity) || quantity <= 0) refuse(400, 'Each held-order item must have a positive quantity');
  // Whole quantities pass without a catalog lookup, so a quantity of 2 is accepted even for a
  // product the catalog does not know. A quantity of 0.5 needs a live product, which then decides
  // through validateProductQuantity whether the fraction is allowed.
  if (!Number.isInteger(quantity)) {
    const measured =
      findLiveProduct(String(productId)) ?? refuse(400, 'Fractional held-order items must reference a catalog product');
    validateProductQuantity(measured, quantity);
  }
  // The list is required even when there are no addons: an empty array passes, a line without the
  // field is refused.
  if (!isList(addons) || !addons.every((addon) => isIdentifier(fieldsOf(addon).id))) {
    refuse(400, 'Held-order item addons must be an array of valid addons');
  }
  if (typeof special_instructions !== 'string') refuse(400, 'Item special instructions must be a string');
  validateItemNotes(special_instructions);
}

/**
 * Text is measured untrimmed, so surrounding spaces count towards the limit, but text made only of
 * spaces is refused. Numbers have to be positive integers.
 */
function isIdentifier(value: unknown): boolean {
  return typeof value === 'string'
    ? value.trim() !== '' && value.length <= MAX_IDENTIFIER_LENGTH
    : isPositiveInteger(value);
}

function isChargeId(id: unknown): id is string {
  return typeof id === 'string' && id.length <= MAX_CHARGE_ID_LENGTH && CHARGE_ID_PATTERN.test(id);
}
