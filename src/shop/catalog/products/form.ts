/** Reads the body of a product create or update. The two run the same checks, each in its own order. */

import type { ProductRow } from '../../../db/rows/catalog.ts';
import type { PRODUCT_VALIDATION_CODES } from '../../../rules/diagnostics/fact-values.ts';
import type { CapturePoint } from '../../../rules/diagnostics/registry.ts';
import { type Fields, isNone, trimmedText, whenSent } from '../../../rules/fields.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { PRODUCT_LINKS, validateAddonGroupIds } from '../addon-links.ts';
import { normalizeNullableString, type Reject, readTaxBehavior, validateTaxCategoryId } from '../field-rules.ts';
import { findLiveCategory } from '../lookups.ts';
import { normalizeBarcode, validateCatalogBarcodes } from './barcodes.ts';
import { normalizeDietaryTags, validateProductNumericFields, validateWeightedProductFields } from './fields.ts';
import { validateImageUrl } from './images.ts';
import { validateInventoryLinkFields } from './stock-links.ts';
import { normalizeVariants, type VariantEntry } from './variant-list.ts';

/** Columns of every catalog write: they belong to an earlier tax model and must stay without effect. */
export const NO_LEGACY_TAX = { tax_type: 'none', tax_rate: 0 } as const;

export type ProductColumns = Partial<Omit<ProductRow, 'sort_order'> & { sort_order: number | string }>;

/** Whatever is undefined keeps its stored value, or takes the schema's default in a new row. */
interface ProductForm {
  readonly columns: ProductColumns;
  readonly stockLevel: number | null | undefined;
  readonly variants: VariantEntry[] | undefined;
  readonly addonGroupIds: string[] | undefined;
}

type RejectAs = (code: (typeof PRODUCT_VALIDATION_CODES)[number]) => Reject;

function rejectingAt(point: CapturePoint): RejectAs {
  return (validation_code) => (message) => {
    throw rejection(point, 400, message, {}, { facts: { validation_code } });
  };
}

export function readNewProduct(body: Fields): ProductForm {
  const as = rejectingAt('hb.backend.product.create.validation');
  const name = trimmedText(body.name);
  if (!name || body.price === undefined) as('required_fields')('Name and price are required');
  const numbers = validateProductNumericFields(body, undefined, as('numeric_fields'));
  const unit = validateWeightedProductFields(body, undefined, as('weighted_fields'));
  const tax = readTax(body, as);
  const image_url = validateImageUrl(body.image_url, as('image_url_invalid'));
  const link = validateInventoryLinkFields(body, undefined, as('inventory_link_invalid'));
  const category_id = validateCategoryId(body.category_id, as('category_invalid'));
  const { columns, ...related } = readTagsAndRelations(body, undefined, as);
  return {
    ...related,
    stockLevel: numbers.stock_quantity,
    columns: {
      ...columns,
      ...unit,
      ...tax,
      name,
      category_id,
      image_url,
      price: numbers.price ?? undefined,
      cost: numbers.cost_price ?? null,
      cb_percent: numbers.cb_percent ?? null,
      low_stock_threshold: numbers.low_stock_threshold ?? 0,
      sort_order: numbers.sort_order,
      inventory_product_id: link.inventory_product_id,
      inventory_deduction_quantity: link.inventory_product_id ? (link.inventory_deduction_quantity ?? 1) : null,
      track_inventory: body.track_inventory ? 1 : 0,
      is_active: body.is_active === false ? 0 : 1,
      tags: tagsColumn(body.tags),
    },
  };
}

export function readProductChanges(body: Fields, stored: ProductRow): ProductForm {
  const as = rejectingAt('hb.backend.product.update.validation');
  const name = whenSent(body.name, (sent) => trimmedText(sent) || as('required_fields')('Name is required'));
  const numbers = validateProductNumericFields(body, stored, as('numeric_fields'));
  const unit = validateWeightedProductFields(body, stored, as('weighted_fields'));
  const link = validateInventoryLinkFields(body, stored, as('inventory_link_invalid'));
  const tax = readTax(body, as);
  const category_id = whenSent(body.category_id, (sent) => validateCategoryId(sent, as('category_invalid')));
  const image_url = validateImageUrl(body.image_url, as('image_url_invalid'));
  const { columns, ...related } = readTagsAndRelations(body, stored, as);
  return {
    ...related,
    stockLevel: numbers.stock_quantity,
    columns: {
      ...columns,
      ...unit,
      ...tax,
      ...link,
      name,
      category_id,
      image_url,
      price: numbers.price ?? undefined,
      cost: numbers.cost_price,
      cb_percent: numbers.cb_percent,
      low_stock_threshold: numbers.low_stock_threshold ?? undefined,
      sort_order: numbers.sort_order,
      track_inventory: isNone(body.track_inventory) ? undefined : Number(Boolean(body.track_inventory)),
      is_active: whenSent(body.is_active, (sent) => (sent ? 1 : 0)),
      tags: whenSent(body.tags, tagsColumn),
    },
  };
}

function readTax(body: Fields, as: RejectAs): ProductColumns {
  const tax_behavior = readTaxBehavior(body.tax_behavior, as('tax_behavior_invalid'));
  validateTaxCategoryId(body.tax_category_id, as('tax_category_invalid'));
  return { ...NO_LEGACY_TAX, tax_behavior, tax_category_id: whenSent(body.tax_category_id, normalizeNullableString) };
}

function validateCategoryId(value: unknown, reject: Reject): string | null {
  if (isNone(value)) return null;
  if (typeof value !== 'string') reject('category_id must be a string or null');
  return findLiveCategory(value)?.is_active === 1 ? value : reject('Category not found or inactive');
}

/** The checks with which both a create and an update end. */
function readTagsAndRelations(body: Fields, stored: ProductRow | undefined, as: RejectAs) {
  const productId = stored?.id;
  const dietary_tags = normalizeDietaryTags(body.dietary_tags, as('dietary_tags_invalid'));
  const variants = whenSent(body.variants, (sent) => normalizeVariants(sent, productId, as('variants_invalid')));
  const barcode = whenSent(body.barcode, normalizeBarcode);
  validateCatalogBarcodes(
    { productId, variants, barcode: barcode === undefined ? normalizeBarcode(stored?.barcode) : barcode },
    as('barcode_conflict'),
  );
  return {
    variants,
    addonGroupIds: validateAddonGroupIds(PRODUCT_LINKS, body.addon_group_ids, productId, as('addon_groups_invalid')),
    columns: {
      dietary_tags,
      barcode,
      sku: whenSent(body.sku, normalizeNullableString),
      description: whenSent(body.description, normalizeNullableString),
    },
  };
}

function tagsColumn(tags: unknown): string {
  return JSON.stringify(tags || []);
}
