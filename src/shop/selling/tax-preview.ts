/**
 * Quotes a cart as placing it would price and tax it. Unlike placing, it also applies the order discount and rounds the
 * amount to pay, which the sale leaves to the discount commands and the bill. Nothing is written.
 */
import type { Decimal } from 'decimal.js';
import type { ProductRow } from '../../db/rows/catalog.ts';
import { sql } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { VALID_CHARGE_ORDER_TYPES } from '../../rules/charges/definitions.ts';
import {
  type Fields,
  fieldsOf,
  isFiniteNumber,
  isList,
  isOneOf,
  isRecord,
  toNumber,
  toText,
  trimmedText,
} from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Major, toMinor } from '../../rules/money.ts';
import { giftUnitValue, lineGrossAmount, normalizeOverridePrice } from '../../rules/orders/line-amounts.ts';
import { Refusal } from '../../rules/refusal.ts';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { PlainDecimal, plainSum, roundByShift, roundPlaces } from '../../rules/tax/decimals.ts';
import {
  type DocumentTaxes,
  type ItemTaxResult,
  normalizeChargeAmount,
  untaxedItem,
} from '../../rules/tax/document.ts';
import { applyPayableRounding } from '../../rules/tax/payable.ts';
import { taxLineId } from '../../rules/tax/records.ts';
import { aggregateTaxBreakdown, rollupOrderTaxes } from '../../rules/tax/rollup.ts';
import { computeDiscountTaxRatio } from '../../rules/tax/scaling.ts';
import { discountAmount } from '../billing/discount-policy.ts';
import { resolveOrderItemVariant, variantUnitPrice } from '../catalog/variant-resolution.ts';
import { findCustomer } from '../customers/records.ts';
import { buildAppliedCharges } from '../orders/charges.ts';
import { readChargeIds } from '../orders/validation.ts';
import { getActiveCountryPack } from '../tax/active-pack.ts';
import { calculateDocumentTaxes, chargeTaxCategoryColumns } from '../tax/document-taxes.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';

interface CartLine {
  product: ProductRow;
  quantity: number;
  unitPrice: Major;
  discount: Major;
  isGift: boolean;
  /** After the line's own discount. */
  subtotal: Major;
}

function tooLarge(): Refusal {
  return new Refusal(400, 'Order total exceeds the supported currency precision');
}

/** Null when the request leaves the charges engine out of the quote. */
function readChargeChoices({ order_type, waived_charge_ids, opted_in_charge_ids }: Fields) {
  if ([order_type, waived_charge_ids, opted_in_charge_ids].every((value) => value === undefined)) return null;
  if (!isOneOf(VALID_CHARGE_ORDER_TYPES, order_type)) {
    throw new Refusal(400, `order_type must be one of ${VALID_CHARGE_ORDER_TYPES.join(', ')}`);
  }
  return {
    orderType: order_type,
    waivedIds: readChargeIds(waived_charge_ids),
    optedInIds: readChargeIds(opted_in_charge_ids),
  };
}

function nonNegative(value: unknown): number | undefined {
  const number = toNumber(value);
  return Number.isFinite(number) && number >= 0 ? number : undefined;
}

/** A line without a known product is skipped. A quote needs no permission for its price override. */
function quoteLine(item: Fields, isOnlineOrder: boolean, decimals: number): CartLine[] {
  if (!item.product_id) return [];
  const productId = toText(item.product_id);
  const product = sql<ProductRow>('SELECT * FROM products WHERE id = ?').get(productId);
  if (!product) {
    log.warn(`[TaxPreview] Product with ID ${productId} not found in database.`);
    return [];
  }
  const variant = resolveOrderItemVariant(product, item);
  const menuUnitPrice = variant ? variantUnitPrice(variant, isOnlineOrder) : Number(product.price) || 0;
  const override = nonNegative(fieldsOf(item.price_override).price);
  const unitPrice = override === undefined ? menuUnitPrice : normalizeOverridePrice(override, decimals);
  const quantity = nonNegative(item.quantity) || 1;
  const addons = (isList(item.addons) ? item.addons : [])
    .filter(isRecord)
    .map((addon) => ({ price: toNumber(addon.price) || 0, quantity: toNumber(addon.quantity) || 1 }));

  const gross = lineGrossAmount(unitPrice, quantity, addons);
  if (!Number.isFinite(gross)) throw tooLarge();
  const isGift = item.stamp_reward === true;
  const discount = isGift
    ? giftUnitValue({ gross, unitPrice, menuUnitPrice, addons }, decimals)
    : (nonNegative(item.discount_amount) ?? 0);
  return [{ product, quantity, unitPrice, discount, isGift, subtotal: Math.max(0, gross - discount) }];
}

function readOrderDiscount({ discount_type, discount_value }: Fields, subtotal: Decimal, decimals: number): Major {
  if (discount_type === undefined && discount_value === undefined) return 0;
  if (discount_type !== 'percentage' && discount_type !== 'amount') {
    throw new Refusal(400, 'discount_type must be percentage or amount');
  }
  if (!isFiniteNumber(discount_value) || discount_value < 0) {
    throw new Refusal(400, 'discount_value must be a finite non-negative number');
  }
  if (discount_type === 'percentage' && discount_value > 100) {
    throw new Refusal(400, 'discount_value must not exceed 100 percent');
  }
  return discountAmount({ type: discount_type, value: discount_value }, subtotal.toNumber(), decimals);
}

/** A line shows its tax before the order discount; only the summary reflects that. */
function quotedLine(line: CartLine, { tax_amount, tax_breakdown, tax_type }: ItemTaxResult, decimals: number) {
  return {
    product_id: line.product.id,
    product_name: line.product.name,
    quantity: line.quantity,
    unit_price: line.unitPrice,
    subtotal: roundByShift(line.subtotal, decimals),
    discount_amount: line.discount,
    tax_amount,
    tax_breakdown,
    tax_type,
    total: roundByShift(line.subtotal + (tax_type === 'inclusive' ? 0 : tax_amount), decimals),
  };
}

function rollupLines({ itemResults }: DocumentTaxes) {
  return itemResults.map((result, index) => ({
    taxAmount: result.tax_amount,
    taxType: result.tax_type,
    breakdown: result.tax_breakdown,
    snapshot: result.tax_snapshot,
    lineIdOverride: taxLineId(index),
  }));
}

/** Reads the request and prices its lines, discount and charges. */
function quoteCart(request: Fields) {
  const choices = readChargeChoices(request);
  if (!isList(request.items) || request.items.length === 0) throw new Refusal(400, 'Items are required');
  const tenant = getTenantTaxContext();
  const { currency } = tenant;
  const decimals = getCurrencyFractionDigits(currency);
  const isOnlineOrder = trimmedText(request.online_platform) !== '';
  const lines = request.items.flatMap((item) => quoteLine(fieldsOf(item), isOnlineOrder, decimals));
  const subtotal = plainSum(lines.map((line) => line.subtotal));
  const charges = {
    packaging_charge: normalizeChargeAmount(request.packaging_charge, 'packaging'),
    delivery_charge: normalizeChargeAmount(request.delivery_charge, 'delivery'),
    service_charge: normalizeChargeAmount(request.service_charge, 'service_charge'),
  };
  const discount = readOrderDiscount(request, subtotal, decimals);

  const applied =
    choices && buildAppliedCharges({ ...choices, currency, subtotal: subtotal.toNumber(), discountAmount: discount });
  if (applied?.ownsPackagingChargeColumn) charges.packaging_charge = applied.columns.packaging_charge;
  if (applied?.ownsServiceChargeColumn) charges.service_charge = applied.columns.service_charge;
  const otherCharges = applied?.configured ? applied.columns.other_charges : 0;
  return { tenant, decimals, lines, subtotal, discount, charges, otherCharges, appliedCharges: applied?.charges };
}

export function calculateTaxPreview(request: Fields) {
  const { tenant, decimals, lines, subtotal, discount, charges, otherCharges, appliedCharges } = quoteCart(request);
  const { country, currency } = tenant;
  const minorFactor = getCurrencyMinorUnitFactor(currency);
  const taxes = calculateDocumentTaxes(tenant, {
    items: lines.map((line, index) => ({
      lineId: taxLineId(index),
      product: line.product,
      taxableAmount: line.subtotal,
    })),
    chargeContext: { ...charges, ...chargeTaxCategoryColumns(country) },
    customer: request.customer_id ? findCustomer(toText(request.customer_id)) : null,
  });
  const discounted = PlainDecimal.max(0, subtotal.minus(discount));
  const { taxRollup } = rollupOrderTaxes({
    items: rollupLines(taxes),
    chargeTaxes: taxes.chargeTaxes,
    currency,
    decimals,
    minorFactor,
    itemTaxRatio: discount > 0 ? computeDiscountTaxRatio(discounted, subtotal) : 1,
    taxesEnabled: tenant.taxes_enabled,
  });

  const due = plainSum([discounted, taxRollup.exclusiveTaxAmount, ...Object.values(charges), otherCharges]);
  const exactTotal = roundPlaces(due, decimals).toNumber();
  if (!Number.isFinite(exactTotal)) throw tooLarge();
  const { total, adjustment } = applyPayableRounding(exactTotal, getActiveCountryPack(country), currency);
  if (!Number.isSafeInteger(toMinor(total, minorFactor))) throw tooLarge();

  const gifts = sumOf(lines, (line) => (line.isGift ? line.discount : 0));
  return {
    items: lines.map((line, index) => quotedLine(line, taxes.itemResults[index] ?? untaxedItem(), decimals)),
    summary: {
      subtotal: roundByShift(subtotal.toNumber(), decimals),
      discount_amount: discount,
      discounted_subtotal: roundByShift(discounted.toNumber(), decimals),
      tax_amount: roundByShift(taxRollup.taxAmount, decimals),
      tax_breakdown: aggregateTaxBreakdown(taxRollup.breakdowns, minorFactor),
      ...charges,
      round_off: adjustment,
      total,
      stamp_reward_amount: roundByShift(gifts, decimals),
      charges_breakdown: appliedCharges,
    },
  };
}
