/** The writers of starting data. A row whose id or unique value is taken is skipped, and the stored one kept. */
import type { CategoryRow, ProductRow } from '../../../db/rows/catalog.ts';
import type { UserRow } from '../../../db/rows/staff.ts';
import { insertRowOrIgnore } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { dialCodeFor, parsePhoneE164 } from '../../../rules/customers/phones.ts';
import { hashCredential } from '../../identity/accounts.ts';

export function insertCategory(category: Pick<CategoryRow, 'id' | 'name' | 'color' | 'icon' | 'sort_order'>): void {
  insertSeedRow('categories', { ...category, is_active: 1 });
}

export function insertProduct(product: Pick<ProductRow, 'id' | 'category_id' | 'name' | 'price' | 'sort_order'>): void {
  insertSeedRow('products', { ...product, is_active: 1 });
}

/** One dining table for each capacity, counted from 1 in both id and number. */
export function insertTables(idPrefix: string, letter: string, capacities: readonly number[]): void {
  for (const [index, capacity] of capacities.entries()) {
    const count = index + 1;
    insertSeedRow('tables', { id: `${idPrefix}-${count}`, number: `${letter}${count}`, capacity, status: 'available' });
  }
}

/** A phone that does not parse is kept as written, with the store's calling code. */
export function insertCustomer(id: string, name: string, rawPhone: string, storeCountry: string): void {
  const phone = parsePhoneE164(rawPhone, storeCountry) ?? { e164: rawPhone, countryCode: dialCodeFor(storeCountry) };
  insertSeedRow('customers', { id, name, phone: phone.e164, country_code: phone.countryCode, is_active: 1 });
}

export function insertStaffUser(
  user: Pick<UserRow, 'id' | 'name' | 'email' | 'role' | 'is_active'>,
  password: string,
): void {
  insertSeedRow('users', { ...user, password: hashCredential(password) });
}

function insertSeedRow(table: string, row: object): void {
  const at = now();
  insertRowOrIgnore(table, { ...row, created_at: at, updated_at: at });
}
