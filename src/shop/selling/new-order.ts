/** Writes a new order with its lines, charges and taxes. All lines are priced first, and then taxed as one document. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { serializeAppliedCharges } from '../../rules/charges/breakdown.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { giftUnitValue } from '../../rules/orders/line-amounts.ts';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { plainSum } from '../../rules/tax/decimals.ts';
import {
  type DocumentTaxes,
  type ItemTaxResult,
  type TenantTaxContext,
  untaxedItem,
} from '../../rules/tax/document.ts';
import { taxLineId } from '../../rules/tax/records.ts';
import { combineItemAndChargeTaxes } from '../../rules/tax/rollup.ts';
import {
  assertGiftAffordable,
  assertGiftEligible,
  recordStampRedemption,
  StampRewardError,
} from '../customers/stamps/gifts.ts';
import { findTable } from '../floor/occupancy.ts';
import { hasPermission } from '../identity/authorization.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { buildAppliedCharges } from '../orders/charges.ts';
import { writeLine } from '../orders/line-insertion.ts';
import { discounted, type PricedLine, priceLine } from '../orders/line-pricing.ts';
import type { CartLine } from '../orders/line-requests.ts';
import { generateOrderNumber } from '../orders/numbers.ts';
import { ITEM_PRICE_OVERRIDE_PERMISSION, type PriceOverride } from '../orders/price-overrides.ts';
import { findOrderCustomer } from '../orders/records.ts';
import { assertTotalWithinPrecision } from '../orders/totals.ts';
import { calculateDocumentTaxes, chargeTaxCategoryColumns } from '../tax/document-taxes.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';
import type { OrderRequest } from './order-request.ts';

export interface SaleTerms {
  /** Who sends the request: their permissions count, and the audit log and the stock ledger name them. */
  actorUserId: string;
  /** Whose order it is. */
  sellerUserId: string;
  /** Dates the lines and their stock movements. */
  at: string;
  /** The price that the till has already charged for a line, when that price must be kept. */
  tillPrice?: (line: CartLine, menuUnitPrice: Major, decimals: number) => PriceOverride | null;
}

export interface NewOrder extends Pick<OrderRow, 'id' | 'customer_id' | 'total'> {
  lines: PricedLine[];
}

interface StampGift {
  customerId: string;
  stamps: number;
}

type NewLine = PricedLine & { key: string; gift?: StampGift };

/** Runs in the caller's transaction. */
export function insertOrder(request: OrderRequest, terms: SaleTerms): NewOrder {
  const order_number = generateOrderNumber();
  const tenant = getTenantTaxContext();
  const customer_id = request.columns.customer_id ?? reservedCustomerId(request.columns);
  const lines = priceCart(request, customer_id, terms, getCurrencyFractionDigits(tenant.currency));
  const { taxes, figures } = totalCart(request, lines, customer_id, tenant);

  const createdAt = now();
  const row = { ...request.columns, ...figures, order_number, customer_id, user_id: terms.sellerUserId };
  const id = insertRow<OrderRow>('orders', { ...row, status: 'pending', created_at: createdAt, updated_at: createdAt });
  const origin = { order: { id, ...request.columns }, actorUserId: terms.actorUserId, at: terms.at };
  lines.forEach((line, index) => {
    const { gift } = line;
    const onInserted = gift && ((itemId: number) => recordGift(gift, line.discount, id, itemId, terms));
    writeLine(line, taxes.itemResults[index] ?? untaxedItem(), { ...origin, onInserted });
  });
  return { id, customer_id, total: figures.total, lines };
}

function reservedCustomerId({ type, table_id }: OrderRequest['columns']): string | null {
  if (type !== 'dine_in' || !table_id) return null;
  const table = findTable(table_id);
  return (table?.status === 'reserved' && table.reservation_customer_id) || null;
}

function priceCart(request: OrderRequest, customerId: string | null, terms: SaleTerms, decimals: number): NewLine[] {
  const { actorUserId, tillPrice } = terms;
  const isOnlineOrder = request.columns.online_platform !== null;
  const canOverridePrice = hasPermission(actorUserId, ITEM_PRICE_OVERRIDE_PERMISSION);
  const firstGift = request.lines.find(({ stamp_reward }) => stamp_reward);

  return request.lines.map((sent) => {
    const otherPrice = tillPrice && ((menuUnitPrice: Major) => tillPrice(sent, menuUnitPrice, decimals));
    const line = priceLine(sent, { isOnlineOrder, canOverridePrice, decimals, otherPrice });
    const key = sent.id ?? line.product.id;
    if (!sent.stamp_reward) return { ...line, key };

    if (!hasPermission(actorUserId, 'payments.take')) {
      throw new StampRewardError(403, 'Only staff who take payments can give a stamp gift', 'STAMPS_GIFT_FORBIDDEN');
    }
    if (sent !== firstGift) throw new StampRewardError(409, 'Only one gift per order', 'STAMPS_ALREADY_REWARDED');
    const gift = affordableGift(customerId, line.product.id);
    const value = giftUnitValue({ ...line, gross: line.subtotal, addons: sent.addons }, decimals);
    return { ...discounted(line, value), key, gift };
  });
}

function affordableGift(customerId: string | null, productId: string): StampGift {
  const card = assertGiftEligible(customerId, productId);
  return { customerId: String(customerId), stamps: assertGiftAffordable(String(customerId), card) };
}

function recordGift(gift: StampGift, value: Major, orderId: number, orderItemId: number, terms: SaleTerms): void {
  const { actorUserId } = terms;
  recordStampRedemption({ ...gift, orderId, orderItemId, actorUserId, at: terms.at });
  const details = { discount_type: 'amount', discount_value: value, stamp_reward: true };
  recordOrderAudit({ orderId, orderItemId, actorUserId, action: 'item_discount_applied', details });
}

/** The order's money columns. This first total is rounded in floating point; later ones use decimal arithmetic. */
function totalCart(request: OrderRequest, lines: NewLine[], customer_id: string | null, tenant: TenantTaxContext) {
  const { currency } = tenant;
  const subtotal = sumOf(lines, (line) => line.subtotal);
  const orderType = request.columns.type;
  const applied = buildAppliedCharges({ ...request.chargeChoices, currency, orderType, subtotal, discountAmount: 0 });
  const charges = {
    ...request.typedCharges,
    ...(applied.ownsPackagingChargeColumn && { packaging_charge: applied.columns.packaging_charge }),
    ...(applied.ownsServiceChargeColumn && { service_charge: applied.columns.service_charge }),
    ...chargeTaxCategoryColumns(tenant.country),
  };
  const taxes = calculateDocumentTaxes(tenant, {
    items: lines.map(({ key, product, subtotal }, index) => ({
      lineId: taxLineId(index, key),
      product,
      taxableAmount: subtotal,
    })),
    chargeContext: charges,
    customer: findOrderCustomer({ customer_id }),
  });
  const rollup = rollUp(taxes, currency);

  const exact =
    subtotal +
    rollup.exclusiveTaxAmount +
    charges.delivery_charge +
    charges.packaging_charge +
    charges.service_charge +
    applied.columns.other_charges;
  const total = Number(exact.toFixed(getCurrencyFractionDigits(currency)));
  assertTotalWithinPrecision(total, currency);
  const figures = {
    ...charges,
    charges_breakdown: applied.configured ? serializeAppliedCharges(applied.charges) : null,
    subtotal,
    tax_amount: rollup.taxAmount,
    tax_breakdown: JSON.stringify(rollup.breakdowns),
    tax_snapshot: rollup.snapshotJson,
    total,
  };
  return { taxes, figures };
}

function rollUp({ itemResults, chargeTaxes }: DocumentTaxes, currency: string) {
  const taxOf = (results: ItemTaxResult[]) => plainSum(results.map((tax) => tax.tax_amount)).toNumber();
  return combineItemAndChargeTaxes({
    itemTaxAmount: taxOf(itemResults),
    itemExclusiveTaxAmount: taxOf(itemResults.filter((tax) => tax.tax_type !== 'inclusive')),
    itemBreakdowns: itemResults.map((tax) => tax.tax_breakdown),
    itemSnapshots: itemResults.map((tax) => tax.tax_snapshot && JSON.stringify(tax.tax_snapshot)),
    itemTaxRatio: 1,
    chargeTaxes,
    minorFactor: getCurrencyMinorUnitFactor(currency),
  });
}
