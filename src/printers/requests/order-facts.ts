/** The facts about an order and its customer that several documents print. */
import type { CustomerRow } from '../../db/rows/customers.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { isSettingNotFalse } from '../../db/settings/settings-store.ts';
import { shouldShowCustomerNumber } from '../../print/documents/bill.ts';
import { refuse } from '../../rules/refusal.ts';
import { type BilledOrder, getOrderWithItems } from '../../shop/billing/bill-lines.ts';
import { findOrder } from '../../shop/orders/records.ts';

/** The id comes straight from a request. */
export function findRequestedOrder(id: unknown): OrderRow | undefined {
  return typeof id === 'number' || typeof id === 'string' ? findOrder(id) : undefined;
}

export function refuseUnknownOrder(): never {
  refuse(404, 'Order not found');
}

export function requireOrderWithItems(id: unknown, billId?: number): BilledOrder {
  const order = findRequestedOrder(id);
  return (order && getOrderWithItems(order.id, billId)) ?? refuseUnknownOrder();
}

export function phoneWithCountryCode(customer: CustomerRow | null): string {
  if (!customer?.phone) return '';
  const { phone, country_code } = customer;
  return country_code && !phone.startsWith(country_code) ? `${country_code} ${phone}` : phone;
}

export function showsCustomerPhone(orderType: string): boolean {
  return shouldShowCustomerNumber({
    showOnReceipts: isSettingNotFalse('bill_show_customer_phone'),
    alwaysForDeliveryOrders: isSettingNotFalse('bill_delivery_show_customer_phone_always'),
    orderType,
  });
}
