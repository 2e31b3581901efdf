/*
 * Supplies test data for documents: a label context, a complete set of print data with overrides,
 * and a copy of a document with one member changed. The three helpers share no state, and each
 * call builds fresh objects.
 */
import { printLabel } from '../labels/catalogue.ts';
import type { PrintBill, PrintBusiness, PrintData, PrintOrder } from './bill-data.ts';
import type { LabelContext } from './values.ts';

/** Marks every language but English, so that a test sees which one a label was taken from. */
export function contextOf(...languages: string[]): LabelContext {
  return {
    languages,
    baseDirection: languages[0] === 'ar' ? 'rtl' : 'ltr',
    // The words come from the English catalogue for every language, so "(none)" reads "ar:(none)"
    // when asked for in Arabic.
    resolveLabel: (id, language) => `${language === 'en' ? '' : `${language}:`}${printLabel('en', id)}`,
  };
}

/**
 * Overrides are spread over the defaults one level deep: a given `payments` list replaces the
 * whole default list, and totals do not follow a changed amount.
 */
export interface BillChanges {
  isReprint?: boolean;
  order?: Partial<PrintOrder>;
  bill?: Partial<PrintBill>;
  business?: Partial<PrintBusiness>;
}

/** Two lattes for 10, without tax, paid by card. */
export function billData({ isReprint = false, order, bill, business }: BillChanges = {}): PrintData {
  // The line total adds up with this: 2 × 4.5 plus one add-on at 1 is 10.
  const addons = [{ name: 'Oat milk', price: 1, quantity: 1 }];
  return {
    isReprint,
    order: {
      orderNumber: 'ORD-7',
      createdAt: '2026-03-10 12:00:00',
      tableName: 'T1',
      onlinePlatform: '',
      externalOrderId: '',
      deliveryAddress: '',
      items: [{ productName: 'Latte', quantity: 2, unitPrice: 4.5, total: 10, addons, specialInstructions: '' }],
      ...order,
    },
    bill: {
      billNumber: 'INV-42',
      subtotal: 10,
      discountAmount: 0,
      taxAmount: 0,
      total: 10,
      deliveryCharge: 0,
      packagingCharge: 0,
      chargesBreakdown: null,
      taxComponents: [],
      payments: [{ method: 'card', amount: 10 }],
      pointsEarned: 0,
      pointsRedeemed: 0,
      pointsBalance: null,
      refunds: [],
      ...bill,
    },
    business: {
      name: 'Corner Café',
      address: '1 Main Street',
      phone: '+1 212 555 0100',
      taxRegistrationNumber: 'TX-1',
      taxIdLabel: '',
      instagramHandle: '',
      footerNote: '',
      customerName: 'Ada',
      customerPhone: '',
      showName: true,
      showAddress: true,
      showPhone: true,
      showTaxId: 'auto',
      showTaxBreakdown: true,
      showTableNumber: true,
      showCustomerName: true,
      showCustomerPhone: true,
      showLogo: true,
      receiptLogo: '',
      receiptLogoRaster: '',
      ...business,
    },
  };
}

/** A value as it arrives from the screens, with the member at a dotted path replaced, or removed by undefined. */
export function sentWith(document: object, path = 'unrelated', value?: unknown): unknown {
  const copy = JSON.parse(JSON.stringify(document));
  const keys = path.split('.');
  // Walks to the member that holds the last key, so "blocks.0.kind" stops at the first block. A
  // missing step on the way throws.
  const parent = keys.slice(0, -1).reduce((member, key) => member[key], copy);
  parent[keys.at(-1) ?? ''] = value;
  // The second pass drops a member set to undefined, as JSON has no such value; in a list it
  // becomes null.
  return JSON.parse(JSON.stringify(copy));
}
