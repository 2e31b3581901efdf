/*
 * Runs the first setup of a register with different languages, profiles and service models and
 * compares the seeded rows with the values expected for each. `setUp` goes through the setup route
 * and continues with the new owner's token; some cases call `seedSetupProfile` directly, to seed
 * without an account or a second time. The checks read columns in `rowid` order, so the expected
 * lists depend on the order in which the seeds insert.
 */
import { describe, expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { parsePhoneE164 } from '../../src/rules/customers/phones.ts';
import { seedSetupProfile } from '../../src/shop/setup/seeds/profile.ts';
import { insertCustomer } from '../../src/shop/setup/seeds/rows.ts';
import { useRegister } from '../support/register.ts';
import { line, placeOrder } from '../support/sale.ts';
import { PASSWORD, setupRequest } from '../support/shop.ts';

const register = useRegister();
const initialize = (fields: Record<string, unknown>) =>
  register.anonymous.post('/api/auth/setup/initialize', setupRequest(fields));
const setUp = async (fields: Record<string, unknown>) =>
  register.anonymous.withToken((await initialize(fields).ok()).access_token);
/**
 * Both arguments go into the SQL as they are, so `name` can be an expression and `table` can carry
 * a WHERE clause.
 */
const column = (name: string, table: string) => sqlValue<string>(`SELECT ${name} FROM ${table} ORDER BY rowid`).all();
const SEEDED_TABLES = ['categories', 'products', 'tables', 'customers', 'users'];
const rowCounts = () => SEEDED_TABLES.map((table) => column('id', table).length);

/**
 * Price lists in the order of the seeded dishes, shared between languages. List B is also compared
 * by identity below, so a copy with the same numbers would not count as the same list.
 */
const A = [280, 250, 800, 1100, 1200, 350, 200, 400];
const B = [250, 280, 320, 220, 150, 60, 70, 80];
const C = [280, 250, 800, 1100, 1200, 60, 70, 80];
const D = [250, 150, 450, 350, 380, 120, 80, 200];
const ENGLISH_MENU = [
  'Paneer Tikka',
  'Chicken Wings',
  'Butter Chicken',
  'Dal Makhani',
  'Jeera Rice',
  'Cola',
  'Lemon Soda',
  'Gulab Jamun',
];

const LANGUAGES: [language: string, script: string, prices: number[], letter: string, callingCode: string][] = [
  ['en', 'Latin', B, 'T', '+91'],
  ['es', 'Latin', A, 'M', '+54'],
  ['fr', 'Latin', A, 'T', '+33'],
  ['pt', 'Latin', A, 'M', '+55'],
  ['ru', 'Cyrillic', B, '\u0421', '+7'],
  ['de', 'Latin', A, 'T', '+49'],
  ['tr', 'Latin', A, 'T', '+90'],
  ['fil', 'Latin', B, 'T', '+91'],
  ['fa', 'Arabic', A, 'T', '+98'],
  ['ar', 'Arabic', B, 'T', '+966'],
  ['ur', 'Arabic', B, 'T', '+92'],
  ['it', 'Latin', A, 'T', '+39'],
  ['ja', 'Han Hiragana Katakana', A, 'T', '+81'],
  ['zh', 'Han', A, 'T', '+86'],
  ['zh-tw', 'Han', A, 'T', '+886'],
  ['ko', 'Hangul', B, 'T', '+82'],
  ['id', 'Latin', A, 'T', '+62'],
  ['nl', 'Latin', B, 'T', '+31'],
  ['hi', 'Devanagari', B, 'T', '+91'],
  ['bn', 'Bengali', A, 'T', '+880'],
  ['sq', 'Latin', C, 'T', '+355'],
  ['vi', 'Latin', A, 'B', '+84'],
  ['th', 'Thai', A, 'T', '+66'],
  ['ne', 'Devanagari', C, 'T', '+977'],
  ['ky', 'Cyrillic', D, '\u04ae', '+996'],
  ['uz', 'Latin', D, 'S', '+998'],
  ['tg', 'Cyrillic', D, '\u041c', '+992'],
  ['kk', 'Cyrillic', D, '\u04ae', '+7'],
  ['tk', 'Latin', D, 'S', '+993'],
  ['az', 'Latin', [250, 300, 450, 400, 200, 120, 80, 200], 'M', '+994'],
  ['hy', 'Armenian', [300, 250, 450, 400, 350, 120, 80, 200], '\u054d', '+374'],
  ['ka', 'Georgian', [250, 280, 400, 350, 450, 120, 80, 200], '\u10db', '+995'],
  ['uk', 'Cyrillic', [250, 200, 300, 350, 400, 100, 80, 200], '\u0421', '+380'],
];

function namesOutside(scripts: string): string[] {
  const own = scripts.split(' ').map((script) => `\\p{scx=${script}}`);
  // Matches a letter that belongs to none of the given scripts; digits, spaces and punctuation
  // pass. `scx` also accepts characters shared by several scripts, such as the long vowel mark of
  // Japanese, which `sc` would file under Common. For 'Han', a single Latin letter in a name is
  // enough to report it.
  const foreignLetter = new RegExp(`(?![${own.join('')}])\\p{L}`, 'u');
  // The owner's name comes from the setup request, not from the seeds, so it may be in another
  // script.
  const sources = ['categories', 'products', 'customers', "users WHERE role != 'owner'"];
  return sources.flatMap((table) => column('name', table)).filter((name) => foreignLetter.test(name));
}

describe.each(LANGUAGES)('in %s', (language, script, prices, letter, callingCode) => {
  const isEnglish = language === 'en' || language === 'fil';

  it('seeds the express menu, whose prices and tables are the same everywhere', async () => {
    await setUp({ language, setup_profile: 'express' });
    expect(rowCounts()).toEqual([2, 4, 3, 0, 1]);
    expect(column('price', 'products')).toEqual([150, 80, 25, 40]);
    expect(column("number || ':' || capacity", 'tables')).toEqual(['T1:4', 'T2:4', 'T3:6']);
    // Comparing with a boolean makes this work both ways: outside English the names must differ
    // from the English ones.
    expect(column('name', 'products').join() === 'Meal,Snack,Tea,Coffee').toBe(isEnglish);
    expect(namesOutside(script)).toEqual([]);
  });

  it('seeds the demo restaurant', async () => {
    await setUp({ language, setup_profile: 'demo' });
    const mains = ['es', 'fr', 'pt', 'de'].includes(language) ? 'burger' : 'main';
    expect(rowCounts()).toEqual([4, 8, 4, 3, 4]);
    expect(column('price', 'products')).toEqual(prices);
    // `substr` counts from 1, so this drops the first nine characters of the category id. The
    // place within the category is appended and starts over at 1 in each.
    expect(column('substr(category_id, 10) || sort_order', 'products').join(' ')).toBe(
      `starters1 starters2 ${mains}1 ${mains}2 ${mains}3 beverages1 beverages2 desserts1`,
    );
    expect(column('id', 'products').filter((id) => !/^prod-demo-[a-z-]+$/.test(id))).toEqual([]);
    // This asks for the same array, not for equal numbers: the languages on list B are the ones
    // that get this dish.
    expect(column('id', 'products').includes('prod-demo-butter-chicken')).toBe(prices === B);
    expect(column("number || ':' || capacity", 'tables')).toEqual(
      ['1:4', '2:4', '3:6', '4:2'].map((rest) => letter + rest),
    );
    expect(column('country_code', 'customers')).toEqual([callingCode, callingCode, callingCode]);
    for (const phone of column('phone', 'customers')) expect(parsePhoneE164(phone)?.e164).toBe(phone);
    expect(column('name', 'products').join() === ENGLISH_MENU.join()).toBe(isEnglish);
    expect(column('name', 'users').includes('Demo Cashier')).toBe(isEnglish);
    expect(namesOutside(script)).toEqual([]);
  });
});

// The counts follow the order of `SEEDED_TABLES`. With `qsr` no tables are seeded. A missing
// profile gives as many categories and products as express, and ' Demo ' is recognised despite its
// spaces and capital.
it.each([
  ['empty', 'finedine', [0, 0, 0, 0, 1]],
  [undefined, 'qsr', [2, 4, 0, 0, 1]],
  [' Demo ', 'qsr', [4, 8, 0, 3, 4]],
])('seeds for the profile %s and the service model %s', async (setup_profile, service_model, counts) => {
  await setUp({ setup_profile, service_model });
  expect(rowCounts()).toEqual(counts);
});

// Codes have to match exactly: 'zh-tw' is known, 'zh-TW' is not. `constructor` would be found by a
// lookup that accepted inherited properties.
it.each([undefined, 'zh-TW', 'pt-BR', 'constructor'])('falls back to English for the language %s', async (language) => {
  await setUp({ language, setup_profile: 'demo' });
  expect(column('name', 'products')).toEqual(ENGLISH_MENU);
});

it('keeps the Persian non-joiners and the emoji form of the plate', () => {
  seedSetupProfile('express', 'qsr', 'fa', 'IR');
  seedSetupProfile('demo', 'qsr', 'fa', 'IR');
  // The non-joiner U+200C has no visible form of its own, hence the escapes; losing it joins
  // letters that have to stay apart.
  expect(column('name', 'categories')).toEqual(expect.arrayContaining(['نوشیدنی\u200cها', 'پیش\u200cغذاها']));
  expect(column('name', 'products')).toContain('میان\u200cوعده');
  expect(column('icon', 'categories')[0]).toBe('\u{1f37d}\ufe0f');
});

it('takes an order for a demo dish, table and customer at once, at a price that ignores the currency', async () => {
  const owner = await setUp({ setup_profile: 'demo', language: 'ja', country: 'JP', currency: 'JPY' });
  const where = { type: 'dine_in', table_id: 'tbl-demo-1', customer_id: 'cust-demo-1' };
  // 2 × 1100, the number from the seed, with no conversion to yen.
  expect(await placeOrder(owner, [line({ id: 'prod-demo-tonkatsu' }, 2)], where)).toMatchObject({
    ...where,
    total: 2200,
  });
});

it('locks the demo accounts until the owner activates one and gives it a password', async () => {
  const owner = await setUp({ setup_profile: 'demo' });
  const signIn = () =>
    register.anonymous.post('/api/auth/login', { email: 'chef@example.invalid', password: PASSWORD });
  expect(column('is_active', 'users')).toEqual([1, 0, 0, 0]);
  for (const hash of column('password', 'users')) expect(hash).toMatch(/^\$2b\$10\$/);

  // Activating is not enough, as the seeded password is not the one used here.
  await owner.post('/api/staff/user-demo-chef/reactivate').ok();
  expect((await signIn()).status).toBe(401);
  await owner.put('/api/staff/user-demo-chef', { password: PASSWORD }).ok();
  expect((await signIn()).status).toBe(200);
});

it('skips the rows that collide and changes none that exist', async () => {
  // The owner takes the address of the demo cashier, whose row is then skipped while the other
  // accounts go in.
  await setUp({ setup_profile: 'demo', email: 'cashier@example.invalid' });
  expect(column('role', 'users')).toEqual(['owner', 'manager', 'chef']);

  // Stands for a price edited in the shop; seeding again has to leave it at 1.
  sql("UPDATE products SET price = 1 WHERE id = 'prod-demo-cola'").run();
  const everything = () => SEEDED_TABLES.map((table) => sql(`SELECT * FROM ${table}`).all());
  const before = everything();
  seedSetupProfile('demo', 'finedine', 'en', 'US');
  expect(everything()).toEqual(before);
});

it('undoes the whole setup when a seed fails', async () => {
  // Makes the first customer fail, after which even the owner's account must be gone.
  getDatabase().exec("CREATE TEMP TRIGGER full_disk BEFORE INSERT ON customers BEGIN SELECT RAISE(ABORT, 'full'); END");
  expect(await initialize({ setup_profile: 'demo' })).toMatchObject({ status: 500, body: { error: 'Setup failed' } });
  // An empty country stops the seeding with an error of its own, and the count below shows that
  // this leaves no rows either.
  expect(() => seedSetupProfile('demo', 'qsr', 'en', '')).toThrow('Regional settings are not configured (country: "")');
  expect(rowCounts()).toEqual([0, 0, 0, 0, 0]);
});

it("keeps a phone that does not parse as written, under the store's calling code", () => {
  // '12-3' does not parse and stays as typed. The country gives the calling code in lower case
  // too, and an unknown one falls back to +1.
  insertCustomer('known', 'Known country', '12-3', 'kg');
  insertCustomer('unknown', 'Unknown country', '45-6', 'ZZ');
  expect(column("country_code || ' ' || phone", 'customers')).toEqual(['+996 12-3', '+1 45-6']);
});
