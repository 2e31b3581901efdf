import type { CategoryRow, ProductRow } from '../../../db/rows/catalog.ts';
import { sql } from '../../../db/sql.ts';
import {
  type CsvField,
  MIREL_CSV_ENCODING_COLUMN,
  MIREL_CSV_ENCODING_QUOTE_V1,
  toCsvRow,
  toQuoteV1CsvRow,
} from '../../../rules/csv.ts';
import { isList, parseJson, toText } from '../../../rules/fields.ts';
import { groupBy } from '../../../rules/lists.ts';
import { formatAmountForCsv } from '../../../rules/regional/localized-amounts.ts';
import { getRegionalSnapshot } from '../../settings/regional.ts';
import { loadAddonGroups } from '../addons/groups.ts';
import { loadVariants } from '../relations.ts';
import { ADDON_COLUMNS, CATEGORY_COLUMNS, PRODUCT_COLUMNS } from './templates.ts';

/** For the reader's eyes only: the import ignores it. */
const PRODUCT_EXPORT_VARIANTS_COLUMN = 'variants';

/** What the products file says of a product. */
export type FiledProduct = Pick<
  ProductRow,
  | 'id'
  | 'sku'
  | 'name'
  | 'category_id'
  | 'price'
  | 'description'
  | 'cost'
  | 'tax_category_id'
  | 'tax_behavior'
  | 'cb_percent'
  | 'tags'
  | 'is_active'
> & { category_name: string | null };

export const SELECT_FILED_PRODUCTS = `
  SELECT p.id, p.sku, p.name, p.category_id, c.name AS category_name, p.price, p.description, p.cost,
    p.tax_category_id, p.tax_behavior, p.cb_percent, p.tags, p.is_active
  FROM products p LEFT JOIN categories c ON c.id = p.category_id WHERE p.deleted_at IS NULL`;

export function exportCategories(): string {
  const rows = sql<CategoryRow>('SELECT * FROM categories WHERE deleted_at IS NULL ORDER BY sort_order, name')
    .all()
    .map(({ name, description, color, icon, sort_order }) => [name, description, color, icon, sort_order]);
  return menuFile(CATEGORY_COLUMNS, rows);
}

export function exportProducts(): string {
  const region = getRegionalSnapshot();
  const amount = (value: number) => formatAmountForCsv(value, region);
  const products = sql<FiledProduct>(`${SELECT_FILED_PRODUCTS} ORDER BY c.sort_order, p.sort_order, p.name`).all();
  const variants = groupBy(loadVariants(products.map(({ id }) => id)), ({ product_id }) => product_id);
  const rows = products.map((product) => [
    product.id,
    product.sku,
    product.name,
    product.category_name,
    amount(product.price),
    product.description,
    product.cost === null ? null : amount(product.cost),
    product.tax_category_id,
    product.tax_behavior,
    product.cb_percent,
    formatProductTagsForCsv(product.tags),
    yesOrNo(product.is_active),
    variants
      .get(product.id)
      ?.map(({ name, price }) => `${name}=${amount(price)}`)
      .join('; '),
  ]);
  return menuFile([...PRODUCT_COLUMNS, PRODUCT_EXPORT_VARIANTS_COLUMN], rows);
}

export function exportAddons(): string {
  const region = getRegionalSnapshot();
  const rows = loadAddonGroups().flatMap((group) =>
    group.addons.map((addon) => [
      group.name,
      addon.name,
      formatAmountForCsv(addon.price, region),
      yesOrNo(group.is_required),
      group.min_selection,
      group.max_selection,
      yesOrNo(addon.track_inventory),
      Number(addon.stock_quantity),
      Number(addon.low_stock_threshold),
    ]),
  );
  return menuFile(ADDON_COLUMNS, rows);
}

export function formatProductTagsForCsv(stored: string | null): string {
  const tags = parseJson(stored);
  return isList(tags) ? tags.map((tag) => toText(tag ?? '')).join(',') : (stored ?? '');
}

function menuFile(columns: readonly string[], rows: readonly (readonly CsvField[])[]): string {
  const lines = rows.map((row) => toQuoteV1CsvRow([...row, MIREL_CSV_ENCODING_QUOTE_V1]));
  return [toCsvRow([...columns, MIREL_CSV_ENCODING_COLUMN]), ...lines].join('\n');
}

function yesOrNo(flag: number): string {
  return flag ? 'yes' : 'no';
}
