/*
 * Gathers what a receipt prints around the bill into one flat object, drawn from the settings
 * store, the customer lookup and the wallet ledger. Nothing is written, and nothing is left out
 * because a display switch is off: the switches travel beside the values they govern, so hiding a
 * line is up to whoever lays out the receipt.
 */
import type { BillRow } from '../../db/rows/billing.ts';
import { isSettingNotFalse, isSettingTrue, settingOr } from '../../db/settings/settings-store.ts';
import { getWalletBalance, ledgerTotal } from '../../shop/customers/wallet.ts';
import { findOrderCustomer } from '../../shop/orders/records.ts';
import { isLoyaltyEnabled } from '../../shop/settings/loyalty.ts';
import { deriveCurrencySymbol, getStoredCountry, getTenantCurrency } from '../../shop/settings/regional.ts';
import { phoneWithCountryCode, showsCustomerPhone } from './order-facts.ts';

type ReceiptBill = Pick<BillRow, 'id' | 'customer_id'>;

/**
 * A setting without a value becomes an empty string, so these fields can be used as text without a
 * null check.
 */
const text = (key: string) => settingOr(key, '');

/** What a receipt says besides the bill: the store, the customer, and which of it is to be shown. */
export function receiptBusiness(bill: ReceiptBill, orderType: string) {
  const currency = getTenantCurrency();
  const country = getStoredCountry();
  // There may be no customer; the name then falls back to an empty string.
  const customer = findOrderCustomer(bill);
  // The points fields treat a bill without `customer_id` differently: earned and redeemed become
  // 0, the balance null. Turning loyalty off also makes the balance null, but points already
  // booked for this bill are still reported.
  return {
    name: text('business_name'),
    address: text('business_address'),
    phone: text('business_phone'),
    taxRegistrationNumber: text('tax_registration_number'),
    currency,
    currency_symbol: deriveCurrencySymbol(currency, country),
    country,
    instagram_handle: text('instagram_handle'),
    customer_name: customer?.name ?? '',
    customer_phone: phoneWithCountryCode(customer),
    show_customer_phone: showsCustomerPhone(orderType),
    points_earned: bill.customer_id ? ledgerTotal(bill.id, 'credit') : 0,
    points_redeemed: bill.customer_id ? ledgerTotal(bill.id, 'debit') : 0,
    points_balance: bill.customer_id && isLoyaltyEnabled() ? getWalletBalance(bill.customer_id) : null,
    trim_decimals: isSettingTrue('printer_trim_decimals'),
    timezone: text('timezone'),
    show_name: isSettingNotFalse('bill_show_name'),
    show_address: isSettingNotFalse('bill_show_address'),
    show_phone: isSettingNotFalse('bill_show_phone'),
    show_tax_id: isSettingTrue('bill_show_tax_id'),
    show_tax_breakdown: isSettingNotFalse('bill_show_tax_breakdown'),
    show_customer_name: isSettingNotFalse('bill_show_customer_name'),
    show_table_number: isSettingNotFalse('bill_show_table_number'),
    show_logo: isSettingTrue('bill_show_logo'),
    receipt_logo: text('receipt_logo'),
    receipt_logo_raster: text('receipt_logo_raster'),
    footer_note: text('bill_footer_message'),
  };
}
