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
import { ADDON_COLUMNS, CATEGORY_COLUMNS, PRODUCT_COLUMNS, type ProductCsvColumn } from './templates.ts';

/** For information only: the import ignores it. */
const PRODUCT_EXPORT_VARIANTS_COLUMN = 'variants';

const FILED_COLUMNS = [
  'id',
  'sku',
  'name',
  'category_id',
  'price',
  'description',
  'cost',
  'tax_category_id',
  'tax_behavior',
  'cb_percent',
  'tags',
  'is_active',
] as const;

/** What the products file says of a product. */
export type FiledProduct = Pick<ProductRow, (typeof FILED_COLUMNS)[number]> & { category_name: string | null };

export const SELECT_FILED_PRODUCTS = `
  SELECT ${FILED_COLUMNS.map((column) => `p.${column}`).join(', ')}, c.name AS category_name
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
  const rows = products.map((product) => {
    const cells: Record<ProductCsvColumn, CsvField> = {
      id: product.id,
      sku: product.sku,
      name: product.name,
      category: product.category_name,
      price: amount(product.price),
      description: product.description,
      cost: product.cost === null ? null : amount(product.cost),
      tax_category: product.tax_category_id,
      tax_behavior: product.tax_behavior,
      cashback_percent: product.cb_percent,
      tags: formatProductTagsForCsv(product.tags),
      is_active: yesOrNo(product.is_active),
    };
    const variantPrices = variants.get(product.id)?.map(({ name, price }) => `${name}=${amount(price)}`);
    return [...PRODUCT_COLUMNS.map((column) => cells[column]), variantPrices?.join('; ')];
  });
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
