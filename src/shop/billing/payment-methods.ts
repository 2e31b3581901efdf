/** The store's own payment methods. A stored payment is tied to one by its id, so a rename rewrites nothing. */
import type { PaymentMethodRow } from '../../db/rows/billing.ts';
import { insertRow, one, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, toNumber, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { readablePaymentEntries } from './records.ts';

/**
 * Manages the rows of payment_methods and counts their use by reading the payment entries inside
 * bills. Names to be stored pass through normalizeName, which compares a folded form with the
 * reserved names and the other methods. After an insert or update the row is read again, so the
 * answer shows what is stored, with the active flag turned into a boolean. Deleting depends on the
 * usage count, while disabling keeps the row for the payments that point to it. The length limit
 * here also bounds the method names accepted in payment requests.
 */
export const MAX_METHOD_LENGTH = 60;
/**
 * A new method goes this far behind the highest position, inactive methods included: the first
 * gets 10, and after 10 and 20 the next gets 30.
 */
const SORT_ORDER_STEP = 10;

/** The built-in methods' names in the till's languages. A custom method with such a name would split report totals. */
const RESERVED_NAMES = new Set([
  'cash',
  'card',
  'loyalty',
  'loyalty wallet',
  'wallet',
  'наличные',
  'наличка',
  'нал',
  'карта',
  'кошелек',
  'кошелек лояльности',
  'бонусы',
  'накталай',
  'бонус капчыгы',
  'қолма-қол',
  'готівка',
  'картка',
]);

export function customMethodKey(id: unknown): string {
  return `custom:${toText(id)}`;
}

/**
 * An inactive method gives undefined, just as an unknown id does, and resolveMethod refuses both.
 */
export function findActiveMethodById(id: number): PaymentMethodRow | undefined {
  return sql<PaymentMethodRow>('SELECT * FROM payment_methods WHERE id = ? AND is_active = 1').get(id);
}

/** Ignores letter case. SQLite does that only for ASCII, so the names are compared here when it finds none. */
export function findActiveMethodByName(name: string): PaymentMethodRow | undefined {
  // An exact match takes one query; only a miss loads the whole table. The fallback tests
  // is_active itself because allMethods returns disabled methods too.
  return (
    sql<PaymentMethodRow>('SELECT * FROM payment_methods WHERE name = ? AND is_active = 1').get(name) ??
    allMethods().find((method) => method.is_active && method.name.toLowerCase() === name.toLowerCase())
  );
}

/**
 * Finds disabled methods as well, so that they can be edited or enabled again.
 */
export function requireMethod(id: number): PaymentMethodRow {
  const method = sql<PaymentMethodRow>('SELECT * FROM payment_methods WHERE id = ?').get(id);
  return method ?? refuse(404, 'Payment method not found');
}

export function listActiveMethods() {
  return allMethods()
    .filter(({ is_active }) => is_active)
    .map(methodRecord);
}

/** Inactive ones included. */
export function listMethodsWithUsage() {
  const methods = allMethods();
  // Without methods there is nothing to count, so the scan of the bills is skipped.
  const usage = methods.length > 0 ? countUsage() : undefined;
  return methods.map((method) => ({ ...methodRecord(method), usage_count: usage?.get(method.id) ?? 0 }));
}

export function addMethod({ name }: Fields) {
  const at = now();
  const id = insertRow<PaymentMethodRow>('payment_methods', {
    name: normalizeName(name),
    is_active: 1,
    sort_order:
      one(sqlValue<number>('SELECT COALESCE(MAX(sort_order), 0) FROM payment_methods').get()) + SORT_ORDER_STEP,
    created_at: at,
    updated_at: at,
  });
  announceMethodChange('added');
  return { ...methodRecord(requireMethod(id)), usage_count: 0 };
}

export function changeMethod(id: number, { name, is_active, sort_order }: Fields) {
  // Refuses an unknown id before anything is written, and keeps the old active flag for the
  // comparison below.
  const before = requireMethod(id);
  // The method's own id goes to normalizeName so that it does not clash with itself, for example
  // when only the letter case of its name changes.
  updateRow<PaymentMethodRow>('payment_methods', id, {
    name: name === undefined ? undefined : normalizeName(name, id),
    is_active: is_active === undefined ? undefined : Number(Boolean(is_active)),
    sort_order: sort_order === undefined ? undefined : readSortOrder(sort_order),
    updated_at: now(),
  });
  const method = requireMethod(id);
  // Both flags come from stored rows, so a rename, or sending the current state again, announces
  // nothing.
  if (method.is_active !== before.is_active) announceMethodChange(method.is_active ? 'enabled' : 'disabled');
  return { ...methodRecord(method), usage_count: countUsage().get(id) ?? 0 };
}

export function deleteUnusedMethod(id: number): void {
  requireMethod(id);
  // The map has no entry for an unused method, so undefined means that the row can go without
  // leaving a payment that points to a missing id.
  const count = countUsage().get(id);
  if (count) {
    refuse(409, `This method has ${count} recorded payment${count === 1 ? '' : 's'}. Disable or merge it instead.`);
  }
  sql('DELETE FROM payment_methods WHERE id = ?').run(id);
}

export function announceMethodChange(action: 'added' | 'enabled' | 'disabled' | 'merged'): void {
  emit('featureUsed', { feature: 'custom_payment_methods', action });
}

/** The bills that may hold a payment by a custom method, found without parsing every bill. */
export function billsWithCustomPayments() {
  // A plain text search, so it can also return a bill where the words merely occur in a note. The
  // parsed entries decide what is counted.
  return sql<{ id: number; payment_details: string }>(
    "SELECT id, payment_details FROM bills WHERE instr(payment_details, 'payment_method_id') > 0",
  );
}

function allMethods(): PaymentMethodRow[] {
  return sql<PaymentMethodRow>('SELECT * FROM payment_methods ORDER BY sort_order, id').all();
}

function methodRecord(method: PaymentMethodRow) {
  return { ...method, is_active: Boolean(method.is_active) };
}

/** Stored payments by method id, for all methods in one pass. */
function countUsage(): Map<number, number> {
  const counts = new Map<number, number>();
  // Bills are read one at a time, so their texts are not all held in memory.
  for (const bill of billsWithCustomPayments().iterate()) {
    for (const id of readablePaymentEntries(bill).map(({ payment_method_id }) => toNumber(payment_method_id))) {
      // Counts payments, not bills: two tenders by one method on the same bill add 2.
      counts.set(id, (counts.get(id) ?? 0) + 1);
    }
  }
  return counts;
}

function normalizeName(requested: unknown, ownId?: number): string {
  if (typeof requested !== 'string') refuse(400, 'Name is required');
  const name = tidy(requested);
  // Measured after tidying, so a name of spaces alone is refused and surplus spaces do not use up
  // the limit.
  if (!name || name.length > MAX_METHOD_LENGTH)
    refuse(400, `Name must be between 1 and ${MAX_METHOD_LENGTH} characters`);
  const folded = comparableName(name);
  // The reserved names must be written in folded form, in lower case, with single spaces and with
  // "е" for "ё", or this lookup could not match them. "Кошелёк" folds to "кошелек" and is refused.
  if (RESERVED_NAMES.has(folded)) {
    refuse(409, 'That name is reserved by a built-in payment method', { code: 'PAYMENT_METHOD_RESERVED' });
  }
  // This comparison is stricter than the table's unique constraint, so a name that passes it cannot violate that.
  if (allMethods().some((method) => method.id !== ownId && comparableName(method.name) === folded)) {
    refuse(409, 'A payment method with this name already exists', { code: 'PAYMENT_METHOD_DUPLICATE' });
  }
  // The tidied name keeps its letter case: "  Gift   Card " is stored as "Gift Card", though it is
  // compared as "gift card".
  return name;
}

function tidy(name: string): string {
  return name.trim().replace(/\s+/g, ' ');
}

function comparableName(name: string): string {
  // Lower case comes first, so a capital "Ё" has already become "ё" when it is replaced.
  return tidy(name).toLowerCase().replaceAll('ё', 'е');
}

function readSortOrder(value: unknown): number {
  const position = toNumber(value);
  // Zero is a valid position; fractions and negative numbers are refused.
  return Number.isSafeInteger(position) && position >= 0 ? position : refuse(400, 'Invalid sort order');
}
