import { Readable } from 'node:stream';
import ExcelJS from 'exceljs';
import iconv from 'iconv-lite';
import { describe, expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { sql } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { addAddonGroup, addCategory, addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { movePool } from '../support/stock.ts';
import { expectRefused, movements, storedCatalog, watchCaptures } from './stored.ts';

const shop = useShop({ setup: { country: 'DE', currency: 'EUR', timezone: 'Europe/Berlin' } });
const TYPES = ['categories', 'products', 'addons'];

const send = (type: string, csv: unknown) => shop.owner.post(`/api/menu-csv/import/${type}`, { csv });
const load = (type: string, ...lines: string[]) => send(type, lines.join('\n')).ok();
const exported = (type: string) => shop.owner.get(`/api/menu-csv/export/${type}`).ok();
const products = async () => (await shop.owner.get('/api/products').ok()).products;
const groups = async () => (await shop.owner.get('/api/addon-groups').ok()).addon_groups;

/** The data rows as a spreadsheet library reads them. */
async function spreadsheetRows(csv: string): Promise<Json[]> {
  const rows: string[][] = [];
  const sheet = await new ExcelJS.Workbook().csv.read(Readable.from([csv]), { map: (cell) => cell });
  sheet.eachRow((row) =>
    rows.push(Array.from({ length: sheet.columnCount }, (_, column) => row.getCell(column + 1).text)),
  );
  return rows.slice(1);
}

it('hands out templates that import without a failed row', async () => {
  const results = [];
  for (const type of TYPES) {
    const { headers, body } = await shop.owner.get(`/api/menu-csv/template/${type}`);
    expect(headers.get('content-disposition')).toBe(`attachment; filename="${type}-template.csv"`);
    results.push(await load(type, body));
  }
  expect(results).toMatchObject([4, 6, 14].map((created) => ({ created, errors: [] })));
  await expectRefused(() => shop.owner.get('/api/menu-csv/template/constructor'), 'Unknown template type', 404);
  expect((await (await shop.as('cashier')).get('/api/menu-csv/export/products')).status).toBe(403);
});

it('takes back the add-ons that sales have taken below zero, from a file and from either form', async () => {
  const group = await addAddonGroup(shop.owner, { addons: [{ name: 'Cheese', price: 0.5 }] });
  const path = `/api/addon-groups/${group.id}`;
  movePool(shop.owner, null, -2, { addonId: group.addons[0].id });
  expect(await load('addons', await exported('addons'))).toMatchObject({ skipped: 1, errors: [] });
  const shown = (await shop.owner.get(path).ok()).addon_group;
  expect((await shop.owner.put(path, shown).ok()).addon_group).toMatchObject({ addons: [{ stock_quantity: -2 }] });
  const [cheese] = shown.addons;
  expect((await shop.owner.put(`${path}/addons/${cheese.id}`, cheese).ok()).addon.stock_quantity).toBe(-2);
});

it('exports files that change nothing in the same shop and rebuild the menu in an empty one', async () => {
  const category = await addCategory(shop.owner, {
    name: '=Specials',
    description: 'Say "hi",\nthen eat',
    sort_order: -2,
  });
  const dish = await addProduct(shop.owner, {
    name: "'Tis",
    category_id: category.id,
    price: 1234.5,
    cost_price: 0,
    sku: '-5',
    cb_percent: 2.5,
    is_active: false,
    tags: ['@new', ' hot'],
    tax_behavior: 'exempt',
  });
  const plain = await addProduct(shop.owner, {
    name: 'Water',
    tags: ['still'],
    variants: [
      { name: 'S', price: 1.5 },
      { name: 'L', price: 2 },
    ],
  });
  await addAddonGroup(shop.owner, {
    name: '+Extras',
    is_required: true,
    addons: [{ name: "'=x", price: 0.5, track_inventory: true, stock_quantity: 2.25 }],
  });

  const files = await Promise.all(TYPES.map(exported));
  expect(await Promise.all(files.map(spreadsheetRows))).toEqual([
    [["'=Specials", 'Say "hi",\nthen eat', '', '', '-2', 'quote-v1']],
    [
      [plain.id, '', 'Water', '', '5', '', '', '', 'country_default', '', 'still', 'yes', 'S=1,5; L=2', 'quote-v1'],
      [
        dish.id,
        "'-5",
        "''Tis",
        "'=Specials",
        '1234,5',
        '',
        '0',
        '',
        'exempt',
        '2.5',
        "'@new, hot",
        'no',
        '',
        'quote-v1',
      ],
    ],
    [["'+Extras", "''=x", '0,5', 'yes', '0', '1', 'yes', '2.25', '0', 'quote-v1']],
  ]);

  const importAll = async () => [
    await load('categories', files[0]),
    await load('products', files[1]),
    await load('addons', files[2]),
  ];
  const before = storedCatalog();
  expect(await importAll()).toMatchObject([{ skipped: 1 }, { updated: 2 }, { skipped: 1, updated: 0 }]);
  expect(storedCatalog()).toEqual(before);

  for (const table of ['inventory_movements', 'addons', 'addon_groups', 'products', 'categories'])
    sql(`DELETE FROM ${table}`).run();
  await importAll();
  const carried = (file: string) => file.replace(/^[a-z0-9]{6},/gm, '').replace('"S=1,5; L=2"', '');
  expect((await Promise.all(TYPES.map(exported))).map(carried)).toEqual(files.map(carried));
});

it.each([
  [
    'windows-1252',
    'name,price\nTea,1\nCafé au lait,2',
    'has unreadable letters on row 3; save the file as "CSV UTF-8"',
  ],
  ['shift_jis', 'name,price\r\nコーヒー,2', 'has unreadable letters on row 2; save the file as "CSV UTF-8"'],
  ['utf8', '"name";"price"\nTea ""Earl"";1,5', 'cells must be separated by commas, not by semicolons or tabs'],
  ['utf8', 'name,variants;\n"Tea,""S=1";" L=2"""', 'cells must be separated by commas, not by semicolons or tabs'],
])('refuses what a spreadsheet program saves as plain CSV: %s', async (encoding, text, reason) => {
  const readByBrowser = new TextDecoder().decode(iconv.encode(text, encoding));
  const reply = await send('products', readByBrowser);
  expect([reply.status, reply.body.error]).toEqual([400, `CSV ${reason}`]);
  expect(await products()).toEqual([]);
});

it('refuses a file that it cannot use, and leaves nothing behind when a write fails', async () => {
  const captured = watchCaptures();
  const error = 'Malformed CSV: unterminated quoted field on row 3';
  const zeros = {
    created: 0,
    updated: 0,
    reactivated: 0,
    skipped: 0,
    groups_created: 0,
    addons_created: 0,
    groups_reactivated: 0,
    addons_reactivated: 0,
  };
  await expectRefused(() => send('products', 5), 'No CSV data provided');
  await expectRefused(() => send('addons', 'name\n\n'), 'CSV has no data rows');
  await expectRefused(() => send('categories', 'name\nGood\n"Bad'), { error, errors: [error], failed: 1, ...zeros });
  expect(captured()).toEqual(Array(3).fill('hb.backend.menu_csv.import.invalid_input not_applied'));

  getDatabase().exec(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON products WHEN NEW.name = 'B' BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  await expectRefused(() => send('products', 'name,price\nA,1\nB,1'), 'Menu CSV import failed', 500);
  sql("DELETE FROM settings WHERE key = 'country'").run();
  await expectRefused(() => send('products', 'name,price\nA,1'), 'regional_not_configured', 409);
  await expectRefused(() => shop.owner.get('/api/menu-csv/export/addons'), 'regional_not_configured', 409);
});

it('imports categories row by row, each in its own encoding', async () => {
  const captured = watchCaptures();
  expect(
    await load(
      'categories',
      'name,sort_order,mirel_csv_encoding',
      "'=A,,quote-v1",
      "'=A",
      '=A',
      '=a',
      ',1',
      'B,2.5',
      'C,,Quote-V1',
    ),
  ).toEqual({
    created: 3,
    updated: 0,
    reactivated: 0,
    skipped: 1,
    failed: 3,
    errors: [
      'Row 6: missing name',
      'Row 7 (B): invalid sort_order "2.5"',
      'Row 8: unsupported mirel_csv_encoding "Quote-V1"',
    ],
  });
  expect(captured()).toEqual(['hb.backend.menu_csv.import.row_rejections partial 3 3']);
});

describe('products', () => {
  it('keeps the codes that a spreadsheet program took for numbers', async () => {
    const skus = [
      '0012',
      '12',
      '4006400001234',
      '1234567890123456789',
      '1E5',
      '7',
      '1234567890123456',
      '4,01E+12',
      null,
    ];
    const ids = [];
    for (const sku of skus) ids.push((await addProduct(shop.owner, { name: `SKU ${sku}`, sku })).id);
    sql("UPDATE products SET id = '012345' WHERE id = ?").run(ids[5]);
    const stored = async () => (await products()).map(({ sku }: Json) => sku);
    const before = await stored();

    const file = await exported('products');
    expect(file).toMatch(/^\ufeffid,sku,name,/);
    const saved = file
      .replace(',0012,', ',12,')
      .replace(',4006400001234,', ',4.0064E+12,')
      .replace(',1234567890123456789,', ',"1,23457E+18",')
      .replace(',1E5,', ',1.00E+05,')
      .replace(',1234567890123456,', ',1234567890123450,')
      .replace('012345,', '12345,');
    expect(await load('products', saved)).toMatchObject({ updated: skus.length, failed: 0 });
    expect(await stored()).toEqual(before);

    const rows = [`${ids[0]},A,1,13`, `${ids[1]},B,1,0012`, `${ids[2]},C,1,4.0065E+12`, ',D,1,4.0064E+12'];
    expect((await load('products', 'id,name,price,sku', ...rows)).errors).toEqual([
      'Row 4 (C): invalid sku "4.0065E+12"',
      'Row 5 (D): invalid sku "4.0064E+12"',
    ]);
    expect(await stored()).toEqual(expect.arrayContaining(['13', '0012', '4006400001234']));
  });

  it('hides a product only where the file says no', async () => {
    const rows = ['A,1,FALSE', 'B,1,TRUE', 'C,1,', 'D,1,ja', 'E,1,x', 'F,1,WAHR'];
    expect((await load('products', 'name,price,is_active', ...rows)).errors).toEqual([
      'Row 5 (D): invalid is_active "ja"',
      'Row 6 (E): invalid is_active "x"',
      'Row 7 (F): invalid is_active "WAHR"',
    ]);
    expect((await products()).map(({ name, is_active }: Json) => [name, is_active])).toEqual([
      ['A', false],
      ['B', true],
      ['C', true],
    ]);
  });

  it('applies the good rows and explains the others', async () => {
    await addCategory(shop.owner, { name: 'Food' });
    const header = 'name,price,category,cashback_percent,tax_category,tax_behavior,tags';
    const result = await load(
      'products',
      header,
      'A,"1.234,50 €",FOOD,100,,,"veg , new,"',
      'A,2,Food',
      'A,3',
      'B,12.5',
      'C,1e3',
      'D,1,None',
      'E,1,,100.5',
      'F,1,,,vat',
      'G,1,,,,gross',
    );
    expect(result).toMatchObject({ created: 2, skipped: 1, failed: 6 });
    expect(result.errors).toEqual([
      'Row 5 (B): invalid price "12.5"',
      'Row 6 (C): invalid price "1e3"',
      'Row 7 (D): category "None" not found — import categories first',
      'Row 8 (E): invalid cashback_percent "100.5"',
      expect.stringMatching(
        /^Row 9 \(F\): the active country pack \(.+\) has no configured tax rules for business type restaurant$/,
      ),
      'Row 10 (G): tax_behavior "gross" must be one of: country_default, inclusive, exclusive, exempt',
    ]);
    expect(await products()).toContainEqual(
      expect.objectContaining({ price: 1234.5, cb_percent: 100, tags: ['veg', 'new'], is_active: true }),
    );
  });

  it('leaves alone what the file has no column for, and clears what it leaves empty', async () => {
    const category = await addCategory(shop.owner);
    const details = {
      sku: 'T',
      description: 'Hot',
      tags: ['a'],
      cb_percent: 3,
      tax_behavior: 'exempt',
      is_active: false,
    };
    const { id } = await addProduct(shop.owner, { name: '=Tea', category_id: category.id, cost_price: 1, ...details });
    const [before] = await products();
    expect(await load('products', 'id,name,price', `${id},'=Tea,9`)).toMatchObject({ updated: 1, reactivated: 0 });
    expect(await products()).toEqual([{ ...before, price: 9 }]);

    const header = 'id,name,price,sku,category,description,cost,tax_behavior,cashback_percent,tags,is_active';
    expect(await load('products', header, `${id},Chai,9`, ',Chai,1', ',=Tea,1,,Category')).toMatchObject({
      reactivated: 1,
      skipped: 1,
      created: 1,
    });
    expect((await products())[1]).toMatchObject({
      id,
      sku: null,
      category_id: null,
      description: null,
      cost: null,
      tax_behavior: 'country_default',
      cb_percent: null,
      tags: [],
      is_active: true,
    });
  });

  it('picks among categories of one name: its own, then the exact spelling, then the oldest', async () => {
    const ids = [];
    for (const name of ['TEA', 'Tea', 'Tea']) ids.push((await addCategory(shop.owner, { name })).id);
    const { id } = await addProduct(shop.owner, { category_id: ids[2] });
    await load('products', 'id,name,price,category', ',A,1,tea', ',B,1,Tea', `${id},C,1,Tea`);
    expect((await products()).map((product: Json) => product.category_id)).toEqual(ids);
  });
});

describe('add-ons', () => {
  it('counts groups and add-ons apart, and moves stock through the ledger', async () => {
    const header = 'group_name,addon_name,price,group_max_select,stock_quantity';
    expect(await load('addons', header, 'Milk,Oat,1,2,4', 'MILK,Soy,1,9,0', 'Milk,Oat,1,2,4')).toMatchObject({
      created: 3,
      groups_created: 1,
      addons_created: 2,
      skipped: 1,
    });
    const [milk] = await groups();
    expect(milk.max_selection).toBe(2);
    await shop.owner.delete(`/api/addon-groups/${milk.id}/addons/${milk.addons[1].id}`).ok();
    await shop.owner.delete(`/api/addon-groups/${milk.id}`).ok();

    expect(await load('addons', header, 'Milk,Oat,1,2,7', 'Milk,Soy,2,2,0')).toEqual({
      created: 0,
      updated: 1,
      reactivated: 2,
      skipped: 0,
      failed: 0,
      groups_created: 0,
      groups_updated: 0,
      addons_created: 0,
      addons_updated: 1,
      groups_reactivated: 1,
      addons_reactivated: 1,
      errors: [],
    });
    expect(await load('addons', header, 'Milk,Oat,1,3,7.000000001')).toMatchObject({
      groups_updated: 1,
      addons_updated: 0,
      skipped: 1,
    });
    expect(await load('addons', 'group_name,addon_name,price', 'Milk,Oat,1')).toMatchObject({ updated: 0, skipped: 1 });
    const reason = 'Add-on stock imported from menu CSV';
    expect(movements()).toEqual([
      [4, 4, 'opening_balance', reason],
      [3, 7, 'manual_adjustment', reason],
    ]);
  });

  it('fails the rows that would leave a group unable to meet its minimum', async () => {
    const header = 'group_name,addon_name,price,group_min_select,group_max_select';
    const tooFew = 'group_min_select cannot exceed the final number of active add-ons (1)';
    expect(
      (await load('addons', header, 'Dips,Mayo,1,2,3', 'Dips,Mayo,1,0,3', 'Dips,Aioli,x,2,3', 'Dips,,1')).errors,
    ).toEqual([
      `Row 2 (Dips/Mayo): ${tooFew}`,
      `Row 3 (Dips/Mayo): ${tooFew}`,
      'Row 4 (Dips/Aioli): invalid price "x"',
      'Row 5: missing group_name or addon_name',
    ]);
    expect(await groups()).toEqual([]);
    expect(await load('addons', header, 'Dips,Mayo,1,2,3', 'Dips,Aioli,1,2,3')).toMatchObject({ created: 3 });
    expect((await load('addons', 'group_name,addon_name,price,group_max_select', 'Dips,Mayo,1,1')).errors).toEqual([
      'Row 2 (Dips/Mayo): group_min_select must not exceed group_max_select',
    ]);
  });

  it('does not give one of two active add-ons the price and stock of its namesake', async () => {
    const syrups = [1, 2].map((price) => ({ name: 'Syrup', price, stock_quantity: price }));
    await addAddonGroup(shop.owner, { name: 'Extras', addons: [...syrups, { name: 'Cream' }] });
    const before = storedCatalog();
    const reason = 'addon_name "Syrup" matches more than one add-on of the group';
    const errors = [2, 3].map((row) => `Row ${row} (Extras/Syrup): ${reason}`);
    expect(await load('addons', await exported('addons'))).toMatchObject({ skipped: 1, errors });
    expect(storedCatalog()).toEqual(before);
  });

  it('prefers active namesakes, and does not guess between two active groups', async () => {
    const size = (price: number) => ({ name: 'Size', addons: [{ name: 'Large', price, stock_quantity: price }] });
    const first = await addAddonGroup(shop.owner, size(1));
    const second = await addAddonGroup(shop.owner, size(2));
    const errors = [2, 3].map((row) => `Row ${row} (Size/Large): group_name "Size" matches more than one add-on group`);
    expect(await load('addons', await exported('addons'))).toMatchObject({ failed: 2, errors });

    await shop.owner.delete(`/api/addon-groups/${first.id}`).ok();
    await shop.owner.put(`/api/addon-groups/${second.id}`, size(3)).ok();
    const before = storedCatalog();
    expect(await load('addons', await exported('addons'))).toMatchObject({ skipped: 1, reactivated: 0 });
    expect(storedCatalog()).toEqual(before);
  });
});
