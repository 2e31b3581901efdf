/**
 * A scanned code names at most one live product or active variant, and never a customer card as well: the till tries a
 * code as a product first, so the card could never be scanned.
 */
import type { ProductVariantRow } from '../../../db/rows/catalog.ts';
import { sql, sqlValue } from '../../../db/sql.ts';
import { trimmedText } from '../../../rules/fields.ts';
import type { Reject } from '../field-rules.ts';

type Holder = Pick<ProductVariantRow, 'id' | 'product_id'>;

/** The codes that a product will hold once the write is done. */
interface BarcodeClaim {
  /** None for a new product. */
  readonly productId: string | undefined;
  readonly barcode: string | null;
  /** The whole new list; undefined when the write leaves the variants alone. */
  readonly variants?: readonly { readonly id?: string; readonly barcode: string | null; readonly is_active: number }[];
}

/** Only text counts: a number has already lost its leading zeros. */
export function normalizeBarcode(value: unknown): string | null {
  return trimmedText(value) || null;
}

export function validateCatalogBarcodes({ productId, barcode, variants }: BarcodeClaim, reject: Reject): void {
  const staying = variants?.filter(({ is_active }) => is_active === 1) ?? [];
  const variantCodes = staying.flatMap((variant) => variant.barcode ?? []);
  const codes = barcode ? [barcode, ...variantCodes] : variantCodes;
  if (new Set(codes).size < codes.length) reject('A barcode may be used only once across a product and its variants');

  const isRewritten = (holder: Holder) => variants !== undefined && holder.product_id === productId;
  const isReleased = (holder: Holder) => isRewritten(holder) && !staying.some(({ id }) => id === holder.id);

  const claim = (code: string, yields: (holder: Holder) => boolean) => {
    if (isCardNumber(code)) reject('A customer card already uses this number');
    if (isHeldByAnotherProduct(code, productId)) reject('Another product already uses this barcode');
    if (!variantsHolding(code).every(yields)) reject('A product variant already uses this barcode');
  };
  if (barcode) claim(barcode, isReleased);
  for (const code of variantCodes) claim(code, isRewritten);
}

function isCardNumber(code: string): boolean {
  return sqlValue<1>('SELECT 1 FROM customers WHERE loyalty_code = ?').get(code) === 1;
}

function isHeldByAnotherProduct(code: string, productId: string | undefined): boolean {
  const holder = sqlValue<1>('SELECT 1 FROM products WHERE barcode = ? AND deleted_at IS NULL AND id IS NOT ?');
  return holder.get(code, productId ?? null) === 1;
}

function variantsHolding(code: string): Holder[] {
  return sql<Holder>(
    `SELECT v.id, v.product_id FROM product_variants v JOIN products p ON p.id = v.product_id
     WHERE v.barcode = ? AND v.is_active = 1 AND p.deleted_at IS NULL`,
  ).all(code);
}
