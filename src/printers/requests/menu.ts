/** The catalogue as a price list. */
import type { CategoryRow, ProductRow } from '../../db/rows/catalog.ts';
import { settingOr } from '../../db/settings/settings-store.ts';
import { sql } from '../../db/sql.ts';
import { registerPrinterFromBody } from '../../print/escpos/profiles.ts';
import { detectPrintLanguageDirection } from '../../print/labels/direction.ts';
import { buildMenuDocument, type MenuCategoryInput, type MenuProductInput } from '../../print/layouts/menu-document.ts';
import { type Fields, isRecord } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { formatCurrencyForTenant, formatDateForTenant } from '../../rules/regional/formats.ts';
import { loadProductRelationsBatch, type ProductRelations } from '../../shop/catalog/relations.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { printMenuDocument } from '../jobs/menu.ts';
import { tenantLanguage } from '../languages.ts';
import { findPrinter, getBrowserPrinter, getDefaultPrinter, getPrinterConfig, type PrintTarget } from '../targets.ts';

const FILTERS = ['includeInactive', 'includeOutOfStock', 'includeHidden', 'includeDescriptions', 'includeModifiers'];

export async function printMenu(request: unknown, signal?: AbortSignal) {
  const body = readMenuRequest(request);
  const menu = currentMenu(body);
  if (menu.itemCount === 0) refuse(422, 'No products match the selected criteria', { code: 'no_products_to_print' });
  const printer = chooseMenuPrinter(body);
  const paper_width = body.paperWidth ? `cols-${body.paperWidth === 58 ? 32 : 42}` : printer.paper_width;

  const result = await printMenuDocument(menu, tenantLanguage(), {
    targetPrinter: { ...printer, paper_width },
    signal,
  });
  const { detail, bytes = [], warnings = [] } = result;
  if (!result.ok) refuse(502, detail || 'Menu print failed', { detail, warnings });
  const forBrowser = result.connection_type === 'webusb' && { webusb: true, bytes: [...bytes] };
  return { ...forBrowser, printerName: printer.name, warnings };
}

function readMenuRequest(body: unknown): Fields {
  if (!isRecord(body)) refuse(400, 'Request body must be an object');
  for (const filter of FILTERS) {
    if (body[filter] !== undefined && typeof body[filter] !== 'boolean') refuse(400, `${filter} must be a boolean`);
  }
  const { paperWidth, printerId } = body;
  if (paperWidth !== undefined && paperWidth !== 58 && paperWidth !== 80) refuse(400, 'paperWidth must be 58 or 80');
  if (printerId !== undefined && typeof printerId !== 'string') refuse(400, 'printerId must be a string');
  return body;
}

/** Unlike a receipt, a menu goes to a "webusb" printer when that is the default or the only one. */
function chooseMenuPrinter(body: Fields): PrintTarget {
  if (body.printerId)
    return findPrinter(body.printerId) ?? refuse(404, 'Printer not found', { code: 'printer_not_found' });
  const printer = getDefaultPrinter() ?? getPrinterConfig() ?? getBrowserPrinter() ?? registerPrinterFromBody(body);
  return printer ?? refuse(400, 'No default printer configured', { code: 'printer_not_configured' });
}

function currentMenu(body: Fields) {
  const { country, currency, timezone, preferences } = getRegionalSnapshot();
  const timeStyle = { dateStyle: 'medium', timeStyle: 'short' } as const;
  return buildMenuDocument(menuCategories(), menuRows(), {
    ...Object.fromEntries(FILTERS.map((filter) => [filter, body[filter] === true])),
    businessName: settingOr('business_name', 'Store'),
    printedAt: formatDateForTenant(new Date(), country, timezone, preferences, timeStyle),
    baseDirection: detectPrintLanguageDirection(tenantLanguage()),
    formatPrice: (price) => formatCurrencyForTenant(price, country, currency, preferences),
  });
}

function menuCategories(): MenuCategoryInput[] {
  return sql<CategoryRow>('SELECT * FROM categories WHERE deleted_at IS NULL ORDER BY sort_order, name')
    .all()
    .map(({ id, name, is_active, sort_order }) => ({
      id,
      name,
      isActive: is_active === 1,
      sortOrder: sort_order ?? 0,
    }));
}

type MenuProduct = Pick<
  ProductRow,
  | 'id'
  | 'name'
  | 'description'
  | 'category_id'
  | 'price'
  | 'is_active'
  | 'track_inventory'
  | 'stock_quantity'
  | 'sort_order'
>;

/** Ranked here, so that a product's variants stay together even among products that share a position. */
function menuRows(): MenuProductInput[] {
  const products = sql<MenuProduct>(
    `SELECT id, name, description, category_id, price, is_active, track_inventory, stock_quantity, sort_order
     FROM products WHERE deleted_at IS NULL`,
  ).all();
  const relations = loadProductRelationsBatch(products);
  return products
    .sort((a, b) => a.sort_order - b.sort_order || a.name.localeCompare(b.name))
    .flatMap((product) => sellableForms(product, relations.get(product.id)))
    .map((row, sortOrder) => ({ ...row, sortOrder }));
}

function sellableForms(product: MenuProduct, relations: ProductRelations | undefined) {
  const row = {
    name: product.name,
    description: product.description,
    modifiers: relations?.addon_groups.map(({ name, addons }) => ({ name, options: addons })),
    categoryId: product.category_id,
    price: product.price,
    isActive: product.is_active === 1,
    trackInventory: product.track_inventory === 1,
    stockQuantity: product.stock_quantity,
  };
  if (!relations?.variants.length) return [row];
  return relations.variants.map((variant) => ({
    ...row,
    name: `${product.name} (${variant.name})`,
    price: variant.price,
    trackInventory: !variant.inventory_product_id && variant.track_inventory === 1,
    stockQuantity: variant.stock_quantity,
  }));
}
