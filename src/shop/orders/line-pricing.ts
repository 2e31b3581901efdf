/** Prices a requested line from the catalog. Nothing is written and nothing is rounded. */
import type { ProductRow } from '../../db/rows/catalog.ts';
import { sqlValue } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { lineGrossAmount } from '../../rules/orders/line-amounts.ts';
import { Refusal } from '../../rules/refusal.ts';
import { type ResolvedVariant, resolveOrderItemVariant, variantUnitPrice } from '../catalog/variant-resolution.ts';
import type { LineRequest } from './line-requests.ts';
import { findSoldProduct } from './line-taxes.ts';
import { type PriceOverride, parsePriceOverrideInput } from './price-overrides.ts';
import { validateProductQuantity } from './validation.ts';

export interface PricedLine {
  request: LineRequest;
  product: ProductRow;
  variant: ResolvedVariant | null;
  quantity: number;
  /** The price before any override. */
  menuUnitPrice: Major;
  unitPrice: Major;
  /** Present when the unit price is an override. */
  overrideReason?: string;
  discount: Major;
  /** With the add-ons, and after the discount. */
  subtotal: Major;
}

interface PricingTerms {
  isOnlineOrder: boolean;
  canOverridePrice: boolean;
  decimals: number;
  /** Asked only for a line that carries no override of its own. */
  otherPrice?: (menuUnitPrice: Major) => PriceOverride | null;
}

export function priceLine(request: LineRequest, terms: PricingTerms): PricedLine {
  const { product_id, quantity, preserveUnitPrice, isAlreadySold } = request;
  const product = product_id === null ? undefined : findSoldProduct(product_id);
  if (!product) throw new Refusal(404, `Product ${product_id} not found`);
  if (!preserveUnitPrice && !isAlreadySold) assertProductAvailableForNewLine(product);
  validateProductQuantity(isAlreadySold ? inAnyMeasure(product, terms.canOverridePrice) : product, quantity);

  const lenient = isAlreadySold || request.preserveSelections !== undefined;
  const variant = resolveOrderItemVariant(product, request, { allowUnselected: lenient, allowInactive: lenient });
  const menuUnitPrice =
    preserveUnitPrice?.unitPrice ?? (variant ? variantUnitPrice(variant, terms.isOnlineOrder) : Number(product.price));
  const override = requestedOverride(request, terms) ?? terms.otherPrice?.(menuUnitPrice);
  const unitPrice = override?.price ?? menuUnitPrice;
  if (!Number.isFinite(unitPrice) || unitPrice < 0) {
    throw new Refusal(400, `Invalid price for ${product.name}: must be a non-negative number`);
  }

  const subtotal = lineGrossAmount(unitPrice, quantity, request.addons);
  const line = { request, product, variant, quantity, menuUnitPrice, unitPrice, overrideReason: override?.reason };
  return discounted({ ...line, discount: 0, subtotal }, Math.max(0, preserveUnitPrice?.discount ?? 0));
}

/** Takes a line that has no discount yet. */
export function discounted(line: PricedLine, discount: Major): PricedLine {
  return { ...line, discount, subtotal: Math.max(0, line.subtotal - discount) };
}

/** The product in a measure that fits every quantity in which it can ever have been sold, whatever its own is today. */
function inAnyMeasure(product: ProductRow, canOverridePrice: boolean): ProductRow {
  const weighedFinely = { ...product, weight_precision: 4 };
  // Not for everybody: whoever sells a hundredth of a dish chooses its price.
  return canOverridePrice ? { ...weighedFinely, sale_unit: 'kg', allow_fractional_quantity: 1 } : weighedFinely;
}

/** A product whose category row is missing is still on sale. */
function assertProductAvailableForNewLine(product: ProductRow): void {
  const categoryOff = sqlValue<1>('SELECT 1 FROM categories WHERE id = ? AND is_active IS NOT 1');
  if (product.deleted_at || product.is_active !== 1 || categoryOff.get(product.category_id)) {
    throw new Refusal(400, `Product "${product.name}" is not available`);
  }
}

function requestedOverride({ price_override }: LineRequest, terms: PricingTerms): PriceOverride | null {
  if (price_override == null) return null;
  if (!terms.canOverridePrice) throw new Refusal(403, 'Only the owner can override item prices');
  return parsePriceOverrideInput(price_override, terms.decimals);
}
