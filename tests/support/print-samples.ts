/** Stored rows as the print routes hand them to the layouts. */
import type { ZReportSnapshot } from '../../src/print/layouts/z-snapshot.ts';
import { pack1BitPixels } from '../../src/print/raster/pixels.ts';

/**
 * The latte's total includes its addons: 2 × (3.5 + 2 × 0.25 + 0) = 8. With the bagel that makes
 * 20, the subtotal of SAMPLE_BILL, so the voided soup counts for nothing, and its huge price would
 * stand out in any sum that took it in.
 */
export const SAMPLE_ITEMS = [
  {
    id: 1,
    status: 'pending',
    product_name: 'Latte',
    variant_selection: '{"name":"Large","sku":"L1"}',
    quantity: 2,
    unit_price: 3.5,
    total: 8,
    special_instructions: 'Extra hot',
    addons: [
      { name: 'Shot', price: 0.25, quantity: 2 },
      { name: 'Oat milk', price: 0 },
    ],
  },
  { id: 2, status: 'served', product_name: 'Bagel', quantity: 1, unit_price: 12, total: 12, addons: [] },
  { id: 3, status: 'voided', product_name: 'Soup', quantity: 1, unit_price: 99999, total: 99999, addons: [] },
];

/**
 * The total is the bill's, after discount and tax, not the 20 that the items add up to.
 */
export const SAMPLE_ORDER = {
  order_number: 'ORD-7',
  type: 'dine_in',
  created_at: '2026-03-04 15:05:06',
  table: { name: 'T4' },
  total: 20.9,
  items: SAMPLE_ITEMS,
};

/**
 * The figures agree: 20 less 1 is 19, 10% tax on that is 1.9, and together they make 20.9. Cash of
 * 25 leaves 4.1 in change. The payments are JSON text, unlike the tax breakdown.
 */
export const SAMPLE_BILL = {
  bill_number: 'INV-12',
  subtotal: 20,
  discount_amount: 1,
  tax_amount: 1.9,
  tax_breakdown: [{ title: 'VAT', rate: 10, amount: 1.9 }],
  total: 20.9,
  payment_details: '[{"method":"cash","amount":20.9,"tendered_amount":25,"change_amount":4.1}]',
};

/**
 * A tax number is present while show_tax_id is off, so the flag alone decides whether it should
 * appear.
 */
export const SAMPLE_BUSINESS = {
  name: 'Blue Cup',
  address: '1 Main St',
  phone: '555 0100',
  taxRegistrationNumber: 'TX-9',
  country: 'US',
  currency: 'USD',
  timezone: 'America/New_York',
  customer_name: 'Ann',
  customer_phone: '5550001234',
  show_tax_breakdown: true,
  show_tax_id: false,
};

/**
 * Holds the same objects as the samples above, not copies. A test that needs a variation should
 * spread them, since a change in place would reach later tests in the same file.
 */
export const SAMPLE_RECEIPT = { order: SAMPLE_ORDER, bill: SAMPLE_BILL, business: SAMPLE_BUSINESS };

/**
 * The drawer adds up in cents: 5000 + 123450 - 300 = 128150, which is also the counted amount,
 * hence no variance. The period's end does not parse as a date, and the quantity has more decimals
 * than a receipt would normally show.
 */
export const SAMPLE_CLOSE: ZReportSnapshot = {
  z_number: 12,
  business_date: '2026-03-04',
  period_start: '2026-03-04 13:00:00',
  period_end: 'not a time',
  opening_float_cents: 5000,
  pay_in_cents: 0,
  pay_out_cents: 300,
  safe_drop_cents: 0,
  payment_methods: [{ method: 'cash', count: 3, total_cents: 123450 }],
  refund_count: 0,
  refunded_cents: 0,
  tax_components: [{ title: 'VAT', amount: 11.5 }],
  staff_sales: [],
  items_sold: [{ name: 'Müsli', quantity: 1.23456, total_cents: 123450 }],
  stock_left: [],
  staff_pay: null,
  expected_cash_cents: 128150,
  counted_cash_cents: 128150,
  variance_cents: 0,
  day_profit: null,
  closed_by: 'ann',
  closed_by_name: 'Ann',
  __isReprint: false,
};

export function packTemplate(payload: object = {}) {
  // Both JSON fields are text. The payload is spread after the format, so a caller can replace
  // that too.
  return {
    template_id: 'pack-receipt',
    renderer_json: '{"id":"harbrin-thermal-receipt-template","version":1}',
    template_payload_json: JSON.stringify({ format: 'escpos-line-template-v1', ...payload }),
  };
}

/** The stored form of a logo given as rows of dots. */
export function storedLogo(rows: number[][], printerWidth = 384): string {
  // The first row sets the width, so every row must be as long. No rows give 0 by 0.
  const [width, height] = [rows[0]?.length ?? 0, rows.length];
  const dataBase64 = Buffer.from(pack1BitPixels(rows.flat(), width, height)).toString('base64');
  return JSON.stringify({
    version: 1,
    originalDataUrl: '',
    variants: { [printerWidth]: { width, height, dataBase64 } },
  });
}
