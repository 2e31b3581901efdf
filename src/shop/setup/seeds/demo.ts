/*
 * Fills a new store with sample rows in the setup language. The language picks one seed, and its
 * menu, customers and staff are written through the insert functions of rows.ts, with tables added
 * for fine dining only. The ids are built from fixed prefixes and the seed, so a second run in the
 * same language meets the same ids and the stored rows stay.
 */
import { randomBytes } from 'node:crypto';
import type { Role } from '../../../rules/access/roles.ts';
import { RegionalNotConfiguredError } from '../../../rules/regional/regional-snapshot.ts';
import type { ServiceModel } from '../first-run-request.ts';
import { type LanguageSeed, PRICE_SETS } from './language-seed.ts';
import { seedFor } from './languages.ts';
import { insertCategory, insertCustomer, insertProduct, insertStaffUser, insertTables } from './rows.ts';

const TABLE_CAPACITIES = [4, 4, 6, 2];
/**
 * The `.invalid` ending is reserved, so no mail can reach these accounts.
 */
const STAFF_EMAIL_DOMAIN = 'example.invalid';

/** A small restaurant in the setup language: a menu, tables, three customers and three members of staff. */
export function seedDemoRestaurant(serviceModel: ServiceModel, language: unknown, countryCode: string): void {
  // An empty country code is refused before the first insert, since the customers' phones are
  // parsed with it.
  if (!countryCode) throw new RegionalNotConfiguredError(countryCode);
  const seed = seedFor(language);
  insertMenu(seed);
  if (serviceModel === 'finedine') insertTables('tbl-demo', seed.tableLabel, TABLE_CAPACITIES);
  for (const [index, [name, phone]] of seed.customers.entries()) {
    insertCustomer(`cust-demo-${index + 1}`, name, phone, countryCode);
  }
  const [manager, cashier, chef] = seed.staff;
  insertLockedAccount('manager', manager);
  insertLockedAccount('cashier', cashier);
  insertLockedAccount('chef', chef);
}

function insertMenu(seed: LanguageSeed): void {
  for (const [index, { places, ...category }] of coursesOf(seed).entries()) {
    // The category goes in before its products, whose category_id names it.
    insertCategory({ ...category, sort_order: index + 1 });
    for (const [position, place] of places.entries()) {
      const [slug, name] = seed.dishes[place];
      // A place is an index into both `dishes` and the price set, while the position within the
      // course gives the sort order. In set A, place 3 is the second main: price 1100, sort_order
      // 2.
      const price = PRICE_SETS[seed.prices][place];
      insertProduct({ id: `prod-demo-${slug}`, category_id: category.id, name, price, sort_order: position + 1 });
    }
  }
}

/** The four categories, each with the places of its dishes in the menu. */
function coursesOf(seed: LanguageSeed) {
  const [starters, mains, beverages, desserts] = seed.categories;
  const kindOfMains =
    seed.mains === 'burger' ? { id: 'cat-demo-burger', icon: '🍔' } : { id: 'cat-demo-main', icon: '🍛' };
  return [
    { id: 'cat-demo-starters', icon: seed.startersIcon, name: starters, color: '#FF6B6B', places: [0, 1] },
    { ...kindOfMains, name: mains, color: '#4ECDC4', places: [2, 3, 4] },
    { id: 'cat-demo-beverages', icon: '🥤', name: beverages, color: '#45B7D1', places: [5, 6] },
    { id: 'cat-demo-desserts', icon: '🍰', name: desserts, color: '#96CEB4', places: [7] },
  ] as const;
}

/** Inactive, and with a password that nobody knows: the owner has to change both before the account can be used. */
function insertLockedAccount(role: Role, name: string): void {
  const account = { id: `user-demo-${role}`, name, email: `${role}@${STAFF_EMAIL_DOMAIN}`, role, is_active: 0 };
  // The 64 hex digits are dropped once hashed, and only the hash is stored.
  insertStaffUser(account, randomBytes(32).toString('hex'));
}
