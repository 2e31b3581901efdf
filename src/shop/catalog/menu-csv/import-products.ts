/**
 * A row with the id of a live product updates it. Any other row creates a product, unless its category already has one
 * of that name.
 */
import type { CategoryRow, ProductRow } from '../../../db/rows/catalog.ts';
import { generateShortId } from '../../../db/short-ids.ts';
import { insertRow, sql, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { groupBy } from '../../../rules/lists.ts';
import { findOriginalCode, isInExponentForm } from '../../../rules/spreadsheet-codes.ts';
import { TAX_BEHAVIORS } from '../../../rules/tax/pack.ts';
import { getRegionalSnapshot } from '../../settings/regional.ts';
import { DEFAULT_TAX_BEHAVIOR, loadTaxChoices, TAX_BEHAVIOR_RULE } from '../field-rules.ts';
import { NO_LEGACY_TAX } from '../products/form.ts';
import { type FiledProduct, formatProductTagsForCsv, SELECT_FILED_PRODUCTS } from './exports.ts';
import { importRows, type RowOutcome, readMenuFile } from './import-frame.ts';
import type { ImportRow } from './import-row.ts';
import type { ProductCsvColumn } from './templates.ts';

const NO = /^(?:no|false|0)$/i;

type Category = Pick<CategoryRow, 'id' | 'name'>;
type Identity = Pick<ProductRow, 'name' | 'category_id'>;

export function importProducts(csv: unknown) {
  const records = readMenuFile(csv);
  const run = new ProductImport();
  return importRows(records, (row) => run.apply(row));
}

class ProductImport {
  private readonly tax = loadTaxChoices();
  private readonly notation = getRegionalSnapshot();
  private readonly timestamp = now();

  /** By lower-cased name, oldest first. */
  private readonly categories = groupBy(
    sql<Category>('SELECT id, name FROM categories WHERE deleted_at IS NULL ORDER BY created_at, rowid').all(),
    ({ name }) => name.toLowerCase(),
  );

  private readonly live = sql<Identity & Pick<ProductRow, 'id'>>(
    'SELECT id, name, category_id FROM products WHERE deleted_at IS NULL',
  ).all();
  private readonly numericIds = this.live.map(({ id }) => id).filter((id) => !Number.isNaN(Number(id)));

  /** How many live products have each name in each category, updated as the rows are applied. */
  private readonly namesakes = new Map<string, number>();

  constructor() {
    for (const product of this.live) this.tally(product, 1);
  }

  apply(row: ImportRow): RowOutcome {
    // A spreadsheet takes an id such as 012345 for a number too.
    const id = row.text('id');
    const find = sql<FiledProduct>(`${SELECT_FILED_PRODUCTS} AND p.id = ?`);
    const stored = find.get(id) ?? find.get(findOriginalCode(id, this.numericIds) ?? null);
    const product = this.read(row, stored);
    const columns = { ...product, ...NO_LEGACY_TAX, updated_at: this.timestamp };

    if (stored) {
      updateRow<ProductRow>('products', stored.id, columns);
      this.tally(stored, -1);
      this.tally(product, 1);
      return !stored.is_active && product.is_active ? 'reactivated' : 'updated';
    }
    if (this.namesakes.get(keyOf(product))) return 'skipped';
    insertRow<ProductRow>('products', { ...columns, id: generateShortId('products'), created_at: this.timestamp });
    this.tally(product, 1);
    return 'created';
  }

  /** A column that the file lacks leaves a stored value alone; an empty cell clears it. */
  private read(row: ImportRow, stored: FiledProduct | undefined) {
    const { notation } = this;
    const from = <Key extends keyof FiledProduct>(column: ProductCsvColumn, key: Key, read: () => FiledProduct[Key]) =>
      stored && !row.has(column) ? stored[key] : read();
    const optional = (column: ProductCsvColumn, rule: Parameters<ImportRow['number']>[1]) =>
      row.cell(column) ? row.number(column, rule) : null;

    const name = from('name', 'name', () => row.text('name', stored?.name) || row.fail('missing name'));
    row.subject = name;
    return {
      name,
      price: from('price', 'price', () => row.number('price', { min: 0, notation })),
      cost: from('cost', 'cost', () => optional('cost', { min: 0, notation })),
      category_id: from('category', 'category_id', () => this.readCategory(row, stored)),
      tags: from('tags', 'tags', () => readTags(row, stored)),
      is_active: from('is_active', 'is_active', () => readIsActive(row)),
      cb_percent: from('cashback_percent', 'cb_percent', () => optional('cashback_percent', { min: 0, max: 100 })),
      sku: from('sku', 'sku', () => readSku(row, stored)),
      description: from('description', 'description', () => row.text('description', stored?.description) || null),
      tax_category_id: from('tax_category', 'tax_category_id', () => this.readTaxCategory(row)),
      tax_behavior: from('tax_behavior', 'tax_behavior', () => readTaxBehavior(row)),
    } satisfies Omit<FiledProduct, 'id' | 'category_name'>;
  }

  /** Of categories with the same name, prefers the exact spelling, then the product's current one, then the oldest. */
  private readCategory(row: ImportRow, stored: FiledProduct | undefined): string | null {
    const name = row.text('category', stored?.category_name);
    if (!name) return null;
    const alike = this.categories.get(name.toLowerCase()) ?? [];
    const exact = alike.filter((category) => category.name === name);
    const candidates = exact.length > 0 ? exact : alike;
    const category = candidates.find(({ id }) => id === stored?.category_id) ?? candidates[0];
    return category?.id ?? row.fail(`category "${name}" not found — import categories first`);
  }

  private readTaxCategory(row: ImportRow): string | null {
    const id = row.text('tax_category');
    if (!id) return null;
    const { packId, businessType, configured, categoryIds } = this.tax;
    if (!configured) {
      row.fail(`the active country pack (${packId}) has no configured tax rules for business type ${businessType}`);
    }
    if (!categoryIds.has(id)) row.fail(`tax_category "${id}" is not defined in the active country pack (${packId})`);
    return id;
  }

  private tally(product: Identity, change: 1 | -1): void {
    const key = keyOf(product);
    this.namesakes.set(key, (this.namesakes.get(key) ?? 0) + change);
  }
}

function keyOf({ name, category_id }: Identity): string {
  return JSON.stringify([category_id, name]);
}

/** A product must not vanish from the till because a word such as "ja" was not understood. */
function readIsActive(row: ImportRow): number {
  const cell = row.cell('is_active');
  if (!cell || row.flag('is_active')) return 1;
  return NO.test(cell) ? 0 : row.fail(`invalid is_active "${cell}"`);
}

function readSku(row: ImportRow, stored: FiledProduct | undefined): string | null {
  const sku = row.text('sku', stored?.sku);
  if (stored && sku === stored.sku) return sku;
  const original = stored?.sku && findOriginalCode(sku, [stored.sku]);
  if (!original && isInExponentForm(sku)) row.fail(`invalid sku "${sku}"`);
  return original || sku || null;
}

/** A marked row was written by the export, so spaces around its tags are part of the tags. */
function readTags(row: ImportRow, stored: FiledProduct | undefined): string | null {
  const pieces = row.text('tags', stored && formatProductTagsForCsv(stored.tags)).split(',');
  const tags = pieces.map((piece) => (row.marked ? piece : piece.trim())).filter(Boolean);
  return tags.length > 0 ? JSON.stringify(tags) : null;
}

function readTaxBehavior(row: ImportRow): string {
  const behavior = row.text('tax_behavior') || DEFAULT_TAX_BEHAVIOR;
  return isOneOf(TAX_BEHAVIORS, behavior) ? behavior : row.fail(`tax_behavior "${behavior}" ${TAX_BEHAVIOR_RULE}`);
}
