/*
 * Checks the path from a bill's raw data to its printable blocks, and the guard that accepts or
 * refuses a bill document sent as data. Most cases alter a few fields of a shared sample, build
 * the whole document and look at a single block, so they also cover decisions made across blocks,
 * such as where tax appears. Payments and refunds go through their own helpers as well, which ties
 * the blocks to the rows finally printed. The guard cases start from a bill that was really built
 * and change one path at a time.
 */
import { describe, expect, it } from 'vitest';
import { buildBillDocument, shouldShowCustomerNumber } from './bill.ts';
import type { PrintPayment } from './bill-data.ts';
import { BILL_BLOCK_KINDS, type BillBlockKind } from './bill-document.ts';
import { isPrintDocument } from './guards.ts';
import { paymentDisplayRows } from './payments.ts';
import { refundSnapshotsFromLines } from './refunds.ts';
import { type BillChanges, billData, contextOf, sentWith } from './samples.test-support.ts';
import { getBlock } from './values.ts';

/**
 * Builds the complete bill, then picks one block. The lookup can come back undefined, hence the
 * optional chaining in the expectations.
 */
function block<Kind extends BillBlockKind>(kind: Kind, changes?: BillChanges, context = contextOf('en')) {
  return getBlock(buildBillDocument(billData(changes), context), kind);
}

/**
 * The amount is given, not worked out from the rate, so a component with rate 5 and amount 0 is
 * possible.
 */
const vat = (amount: number) => [{ title: 'VAT', rate: 5, amount }];

describe('bill document', () => {
  it('copies the amounts as they are, even when they do not add up', () => {
    const bill = { subtotal: 10.005, discountAmount: 1.25, serviceCharge: -0.5, packagingCharge: 0.3, total: 99 };
    // Zero and sign are treated per field: a service charge of -0.5 and a balance of -3 stay,
    // while a charge of zero becomes null.
    expect(block('totals', { bill: { ...bill, pointsEarned: 4, pointsBalance: -3 } })).toMatchObject({
      subtotal: { amount: 10.005 },
      discount: { amount: 1.25 },
      serviceCharge: { amount: -0.5 },
      deliveryCharge: null,
      packagingCharge: { amount: 0.3 },
      grandTotal: { label: { primary: 'TOTAL' }, amount: 99 },
      pointsRedeemed: null,
      pointsEarned: { points: 4 },
      pointsBalance: { points: -3 },
      refund: null,
    });
    // Two at 4.5 plus an add-on of 1 make 10. The add-on's price covers the whole line and is
    // already inside the line's amount.
    expect(block('item-table')?.rows).toMatchObject([
      { name: { text: 'Latte' }, quantity: 2, unitPrice: 4.5, amount: 10, addons: [{ price: 1, quantity: 1 }] },
    ]);
  });

  // The columns after the changes are the title, the tax row in the totals, the number of
  // breakdown lines and whether a tax id prints. With the breakdown switched off in the fourth
  // case, the tax of 1 moves back to the totals instead of vanishing.
  it.each<[BillChanges, string, number | undefined, number, boolean]>([
    [{ bill: { taxComponents: vat(0) } }, 'INVOICE', undefined, 0, false],
    [{ bill: { taxAmount: 0.5 } }, 'TAX INVOICE', 0.5, 0, true],
    [{ bill: { taxAmount: 0.5, taxComponents: vat(0.5) } }, 'TAX INVOICE', undefined, 1, true],
    [
      { bill: { taxAmount: 1, taxComponents: vat(1) }, business: { showTaxBreakdown: false } },
      'TAX INVOICE',
      1,
      0,
      true,
    ],
    [{ business: { showTaxId: 'force' } }, 'INVOICE', undefined, 0, true],
    [{ bill: { taxAmount: 0.5 }, business: { showTaxId: 'never' } }, 'TAX INVOICE', 0.5, 0, false],
  ])('shows tax once: %j', (changes, title, taxRow, breakdownLines, hasTaxId) => {
    expect(block('document-meta', changes)?.title.primary).toBe(title);
    // A missing tax row is null in the block, which the optional chaining turns into undefined.
    expect(block('totals', changes)?.tax?.amount).toBe(taxRow);
    expect(block('tax-breakdown', changes)?.lines).toHaveLength(breakdownLines);
    expect(block('business-header', changes)?.taxId?.label).toEqual(hasTaxId ? { primary: 'Tax ID' } : undefined);
  });

  // Change is not worked out: 15 tendered for 10 gives no change row. When only change is given,
  // the tendered row falls back to the amount, hence 10, 10, 5. Case is ignored in the method but
  // a leading space is not, and an empty method drops the payment.
  it.each<[Partial<PrintPayment>, number[]]>([
    [{ tendered: 20, change: 10 }, [10, 20, 10]],
    [{ tendered: 10, change: 0 }, [10]],
    [{ method: 'CASH', tendered: 15 }, [10, 15]],
    [{ change: 5 }, [10, 10, 5]],
    [{ method: ' cash', tendered: 20 }, [10]],
    [{ method: 'card', tendered: 20 }, [10]],
    [{ method: '' }, []],
  ])('prints the payment %j as rows of %j', (payment, amounts) => {
    const lines = block('payments', { bill: { payments: [{ method: 'cash', amount: 10, ...payment }] } })?.lines;
    expect(lines?.flatMap(paymentDisplayRows).map(({ amount }) => amount)).toEqual(amounts);
  });

  it('adds refunds up exactly, lists the named ones and never nets below zero', () => {
    // In floating point 0.1 + 0.2 is slightly more than 0.3, so the expected total fails under
    // plain addition. The line without an order item counts towards the total but is not listed;
    // the negative one does neither.
    const lines = [
      { amount: 0.1, order_item_id: 3 },
      { amount: '0.2', order_item_id: null },
      { amount: -1, order_item_id: 3 },
    ];
    const refunds = refundSnapshotsFromLines(lines, (id) => `Line ${id}`);
    expect(block('totals', { bill: { refunds } })?.refund).toMatchObject({
      lines: [{ name: { text: 'Line 3' }, amount: 0.1 }],
      total: { amount: 0.3 },
      netTotal: { amount: 9.7 },
    });
    // A total of 0.25 less refunds of 0.3 would be below zero, so the net stops at 0.
    expect(block('totals', { bill: { refunds, total: 0.25 } })?.refund?.netTotal.amount).toBe(0);
  });

  it('labels in both languages, but literals once, and keeps identifiers left-to-right', () => {
    const arabic = contextOf('ar', 'en');
    // The second method is also the name of a property that every plain object inherits; a
    // careless lookup by key would find that instead of falling back to the literal text.
    const payments = ['Card', 'constructor'].map((method) => ({ method, amount: 5 }));
    expect(block('payments', { bill: { payments } }, arabic)?.lines.map(({ label }) => label)).toStrictEqual([
      { conceptId: 'pos.methodCard', primary: 'ar:Card', secondary: 'Card' },
      { primary: 'constructor' },
    ]);
    // An empty bill number falls back to the order number, which stays left-to-right inside a
    // right-to-left block.
    expect(block('document-meta', { bill: { billNumber: '' } }, arabic)).toMatchObject({
      direction: 'rtl',
      invoiceNumber: { text: 'ORD-7', direction: 'ltr' },
    });
    // Names follow the direction of the document's language, not their own script.
    expect(block('customer', {}, arabic)?.name).toEqual({ text: 'Ada', direction: 'rtl' });
  });

  it('leaves out what is switched off or empty', () => {
    const business = { showPhone: false, showLogo: false, receiptLogo: 'data:', showCustomerName: false };
    // An address of blanks counts as none, and a platform without an external id is enough for the
    // banner.
    const changes = { business, order: { deliveryAddress: '  ', onlinePlatform: 'Web' } };
    expect(block('business-header', changes)).toMatchObject({ logo: null, phone: null, phoneLabel: null });
    expect(block('customer', changes)).toMatchObject({ heading: null, name: null, address: null });
    expect(block('message', changes)).toMatchObject({
      reprintBanner: null,
      onlineOrderBanner: { platform: { text: 'Web' }, externalOrderId: { text: '' } },
    });
  });

  it('shows a hidden customer number on delivery orders only, and only when asked to', () => {
    const shows = (alwaysForDeliveryOrders: boolean, orderType: string) =>
      shouldShowCustomerNumber({ showOnReceipts: false, alwaysForDeliveryOrders, orderType });
    expect([shows(true, ' delivery '), shows(true, 'takeaway'), shows(false, 'delivery')]).toEqual([
      true,
      false,
      false,
    ]);
  });
});

describe('bill guard', () => {
  const bill = buildBillDocument(billData({ isReprint: true }), contextOf('ar', 'en'));

  it('accepts a built bill after the trip from the screens', () => {
    // The template may reorder blocks later, but a freshly built bill must follow the standard
    // order.
    expect(bill.blocks.map(({ kind }) => kind)).toEqual(BILL_BLOCK_KINDS);
    expect(isPrintDocument(sentWith(bill))).toBe(true);
    expect(isPrintDocument(sentWith(bill, 'blocks', bill.blocks.toReversed()))).toBe(true);
    // A label may lack its concept id, yet the table below refuses one that is null.
    expect(isPrintDocument(sentWith(bill, 'blocks.2.title.conceptId'))).toBe(true);
  });

  // Putting block 4 in place of block 0 leaves two totals and no header, which is refused like a
  // missing block. An undefined table fails because that field must be null when empty, while a
  // payment's tendered amount must be absent, not null.
  it.each<[string, unknown]>([
    ['version', '1'],
    ['languages', ['en', 'de', 'fr']],
    ['languages', ['']],
    ['direction.value', 'up'],
    ['blocks', bill.blocks.slice(1)],
    ['blocks.0', bill.blocks[4]],
    ['blocks.0', null],
    ['blocks.0.kind', 'constructor'],
    ['blocks.2.table', undefined],
    ['blocks.2.title.conceptId', null],
    ['blocks.3.rows.0.amount', '10'],
    ['blocks.6.lines.0.tendered', null],
  ])('refuses a bill with another %s', (path, value) => {
    expect(isPrintDocument(sentWith(bill, path, value))).toBe(false);
  });
});
