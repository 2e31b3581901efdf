/** The steps of placing an order that differ for a sale which a till made offline and has now uploaded. */
import { sumOf } from '../../rules/lists.ts';
import {
  OFFLINE_TILL_PRICE_REASON,
  type OfflineSale,
  offlineDatingTime,
  tillUnitPriceOverride,
} from '../billing/offline-sales.ts';
import { findFirstBill } from '../billing/records.ts';
import { hydrateOrder } from '../orders/hydration.ts';
import { parseRowJson, requireOrder } from '../orders/records.ts';
import type { SaleTerms } from './new-order.ts';

export function uploadedSaleAnswer(orderId: number) {
  const bill = findFirstBill(orderId);
  return { order: hydrateOrder(requireOrder(orderId)), bill: bill ? parseRowJson(bill) : null };
}

export function offlineSaleTerms(sale: OfflineSale, senderId: string): SaleTerms {
  return {
    actorUserId: senderId,
    sellerUserId: sale.soldByUserId,
    at: offlineDatingTime(sale),
    tillPrice: sale.acceptTillPrices ? tillPrice : undefined,
  };
}

const tillPrice: SaleTerms['tillPrice'] = (line, menuUnitPrice, decimals) => {
  const addonsPerUnit = sumOf(line.addons, ({ price, quantity }) => price * quantity);
  const price = tillUnitPriceOverride(line.offline_unit_total, menuUnitPrice, addonsPerUnit, decimals);
  return price === null ? null : { price, reason: OFFLINE_TILL_PRICE_REASON };
};
