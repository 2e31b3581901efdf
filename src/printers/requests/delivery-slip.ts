/** The courier's slip. It needs no bill, so it can leave with the order before the customer has paid. */
import type { BillRow } from '../../db/rows/billing.ts';
import { buildDeliverySlipPrintData } from '../../print/layouts/delivery-slip-data.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { listOrderBills } from '../../shop/billing/records.ts';
import { findOrderCustomer, getEffectiveOrderItems, requireOrder } from '../../shop/orders/records.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { printDeliverySlipDetailed } from '../jobs/detailed.ts';
import { resolveTenantReceiptLanguages } from '../languages.ts';
import { readTextOptions } from '../paper.ts';
import { getPrinterConfig, refuseWithoutPrinter } from '../targets.ts';
import { refuseFailedPrint } from './failed-print.ts';
import { phoneWithCountryCode, requireOrderWithItems, showsCustomerPhone } from './order-facts.ts';

export async function printSlipOfOrder(body: Fields, signal?: AbortSignal) {
  if (!body.orderId) refuse(400, 'orderId is required');
  if (!getPrinterConfig()) refuseWithoutPrinter();
  const order = requireOrderWithItems(body.orderId);
  const customer = findOrderCustomer(order);
  const slip = {
    ...readTextOptions(body),
    order: { ...order, bills: getDeliverySlipBills(order.id) },
    items: getEffectiveOrderItems(order.id),
    contact: {
      name: customer?.name,
      phone: phoneWithCountryCode(customer),
      address: order.delivery_address || customer?.address,
    },
    language: resolveTenantReceiptLanguages().primary,
    showCustomerPhone: showsCustomerPhone('delivery'),
  };
  const result = await printDeliverySlipDetailed(slip, { signal });
  if (!result.ok) refuseFailedPrint(result, 'Delivery slip print failed. Check printer connection.');
  return { warnings: result.warnings ?? [] };
}

/** For a slip that the till lays out itself, so that it shows the same figures. */
export function getDeliverySlipPayment(orderId: string) {
  const order = requireOrder(orderId);
  const { locale, currency, preferences } = getRegionalSnapshot();
  const billed = { ...order, bills: getDeliverySlipBills(order.id) };
  return buildDeliverySlipPrintData(billed, [], {}, { locale, currency, ...preferences }).payment;
}

/** The newest bill, with the other checks of its split. */
function getDeliverySlipBills(orderId: number): BillRow[] {
  const bills = listOrderBills(orderId);
  const group = bills.at(-1)?.split_group_id;
  return group ? bills.filter(({ split_group_id }) => split_group_id === group) : bills.slice(-1);
}
