/*
 * Reads and writes the suppliers and holds the text checks that the purchasing fields share. A
 * create or update passes the request through `readSupplier`, writes the row and returns it as
 * read back. `getSupplier` treats a deleted supplier as missing, so updates and deletes that start
 * from it answer 404 for one.
 */
import { containsPattern } from '../../db/like.ts';
import type { SupplierRow } from '../../db/rows/stock.ts';
import { insertRow, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { PurchasingServiceError } from './errors.ts';
import { prefixedId } from './ids.ts';

/**
 * The last two belong to purchasing fields, not to suppliers: a field needs a limit here before
 * `readOptionalText` can read it.
 */
const TEXT_LIMITS = { name: 120, phone: 40, note: 500, pack_label: 40, purchase_category: 60 } as const;
const MAX_SEARCH_LENGTH = 128;

/** The live suppliers; with a search text, those whose name or phone holds it. */
export function listSuppliers(search = ''): SupplierRow[] {
  // `containsPattern` has to escape with `!`, the character named in both conditions. A null phone
  // makes its own condition null, which does not hide a supplier whose name matches.
  return sql<SupplierRow>(
    `SELECT * FROM suppliers
     WHERE deleted_at IS NULL AND (name LIKE @pattern ESCAPE '!' OR phone LIKE @pattern ESCAPE '!')
     ORDER BY name COLLATE NOCASE, id`,
  ).all({ pattern: containsPattern(search) });
}

export function readSupplierSearch(value: unknown = ''): string {
  // An absent search becomes an empty text, but null is refused. The length is measured before
  // trimming.
  if (typeof value === 'string' && value.length <= MAX_SEARCH_LENGTH) return value.trim();
  throw new Refusal(400, `search must be a string of at most ${MAX_SEARCH_LENGTH} characters`);
}

/** Deleted or not. */
export function findSupplier(id: string): SupplierRow | undefined {
  return sql<SupplierRow>('SELECT * FROM suppliers WHERE id = ?').get(id);
}

export function getSupplier(id: string): SupplierRow {
  const supplier = findSupplier(id);
  if (!supplier || supplier.deleted_at !== null) throw supplierNotFound();
  return supplier;
}

export function supplierNotFound(): PurchasingServiceError {
  return new PurchasingServiceError(404, 'Supplier not found', 'supplier_not_found');
}

export function createSupplier(input: Fields): SupplierRow {
  const id = prefixedId('spl');
  const timestamp = now();
  insertRow<SupplierRow>('suppliers', { id, ...readSupplier(input), created_at: timestamp, updated_at: timestamp });
  return getSupplier(id);
}

export function updateSupplier(id: string, input: Fields): SupplierRow {
  // The request is laid over the stored row and the result is checked as a whole. A field left out
  // therefore keeps its value, a null phone or note is cleared, and a null name is refused.
  // `readSupplier` picks just three fields, so an id in the request changes nothing.
  updateRow<SupplierRow>('suppliers', id, { ...readSupplier({ ...getSupplier(id), ...input }), updated_at: now() });
  return getSupplier(id);
}

/** The row stays, because items and receipts still refer to it. */
export function softDeleteSupplier(id: string): void {
  const timestamp = now();
  // A second delete throws here, which preserves the time of the first.
  updateRow<SupplierRow>('suppliers', getSupplier(id).id, { deleted_at: timestamp, updated_at: timestamp });
}

/** The trimmed text; null when it is absent or blank. */
export function readOptionalText(value: unknown, field: keyof typeof TEXT_LIMITS): string | null {
  if (value === undefined || value === null) return null;
  if (typeof value !== 'string') throw notAString(field);
  const text = value.trim();
  const limit = TEXT_LIMITS[field];
  // Measured after trimming, so spaces around a text do not count towards its limit.
  if (text.length > limit) {
    throw new PurchasingServiceError(400, `${field} must be at most ${limit} characters`, `${field}_too_long`);
  }
  return text || null;
}

export function notAString(field: string): PurchasingServiceError {
  return new PurchasingServiceError(400, `${field} must be a string`, `${field}_invalid`);
}

function readSupplier(input: Fields): Pick<SupplierRow, 'name' | 'phone' | 'note'> {
  const name = readOptionalText(input.name, 'name');
  if (name === null) throw new PurchasingServiceError(400, 'name is required', 'name_required');
  return { name, phone: readOptionalText(input.phone, 'phone'), note: readOptionalText(input.note, 'note') };
}
