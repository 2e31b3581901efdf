/*
 * Checks the courier's paper from an order's bills to the finished blocks: first the payment
 * summary and the wording of the expected payment, then the payment block, the optional blocks,
 * their order, and the cutting and cleaning of texts. The slip helper supplies a complete order,
 * so a test gives just the fields it is about. Built slips also go through the guard, which ties
 * the builder's output to the shape the guard accepts.
 */
import { describe, expect, it } from 'vitest';
import { printLabel } from '../labels/catalogue.ts';
import {
  deliverySlipExpectedPaymentText,
  resolveDeliverySlipPaymentSummary,
  type SlipBill,
  sanitizeDeliverySlipPaymentMethod,
} from './delivery-payment.ts';
import {
  buildDeliverySlipDocument,
  clampDeliverySlipText,
  type DeliverySlipPayment,
  type DeliverySlipPrintData,
} from './delivery-slip.ts';
import { isDeliverySlipDocument } from './guards.ts';
import { contextOf, sentWith } from './samples.test-support.ts';
import { getBlock } from './values.ts';

/**
 * Changes replace whole top-level fields, so a changed contact or order must be given complete. By
 * default both notes are blank and there is no payment, which leaves three blocks: header, contact
 * and items.
 */
function slip(changes: Partial<DeliverySlipPrintData> = {}) {
  const data: DeliverySlipPrintData = {
    order: { orderNumber: 'ORD-7', createdAt: '2026-03-10 12:00:00', orderType: ' delivery ' },
    note: ' ',
    noteTruncatedChars: 0,
    deliveryNote: '',
    deliveryNoteTruncatedChars: 0,
    contact: { name: 'Ada', phone: '', address: '1 Main Street', addressSource: null, addressTruncatedChars: 2.9 },
    items: [{ productName: 'Latte', quantity: 2 }],
    ...changes,
  };
  return buildDeliverySlipDocument(data, contextOf('en'));
}

/**
 * The bill is spread last, so its own fields win over the status set here.
 */
const paid = (bill: SlipBill = {}) => ({ payment_status: 'paid', ...bill });
/**
 * The payment lines are JSON text, so these cases go through the parsing of a stored string.
 */
const paidWith = (...methods: string[]) =>
  paid({ payment_details: JSON.stringify(methods.map((method) => ({ method }))) });
/**
 * Has no formatted amount, so by itself it gives no payment block.
 */
const settled = { status: 'paid', amount: 12, amountDue: 0 } as const;

describe('payment summary of an order of 12', () => {
  // A lone bill without a balance or total borrows the order's 12; one of several bills cannot,
  // and the summary is then undefined. In the second row the bills owe 0, 10 and 20 minor units,
  // so 30 / 100 gives exactly 0.3, where adding 0.1 and 0.2 directly gives 0.30000000000000004.
  it.each<[SlipBill | SlipBill[] | null, object | undefined]>([
    [null, { status: 'unpaid', amount: 12, amountDue: 12 }],
    [[paid(), { balance: 0.1 }, { balance: '0.2' }], { status: 'unpaid', amount: 0.3, amountDue: 0.3 }],
    [[paid(), { payment_status: 'unpaid' }], undefined],
    [[paid({ total: 5 }), paid()], undefined],
    [{ balance: -1 }, undefined],
    [paidWith('cash', 'Cash'), { ...settled, method: 'cash' }],
    [paidWith('cash', 'card'), { ...settled, methods: ['cash', 'card'] }],
    [paid({ payment_details: '{', payment_method: 'card' }), { ...settled, method: 'card' }],
    [{ payment_status: 'refunded' }, { status: 'refunded', amount: 0, amountDue: 0 }],
    [[paid(), { payment_status: 'refunded' }], { status: 'partially_refunded', amount: 0, amountDue: 0 }],
  ])('reads the bills %j', (bills, summary) => {
    // Strict equality also refuses a method or methods key that is present but undefined.
    expect(resolveDeliverySlipPaymentSummary(12, bills)).toStrictEqual(summary);
  });

  it.each([
    ['CASH', false, 'Cash on Delivery'],
    ['Pending', false, 'Expected payment: Pending'],
    ['wallet', false, 'Expected payment: Wallet'],
    ['constructor', false, 'Expected payment: constructor'],
    ['cash', true, 'Expected payment: cash'],
    ['', true, 'Expected payment: Unknown'],
  ])('words the expected method %j (custom: %s)', (method, isCustom, text) => {
    // Plain objects inherit a key named constructor, so that row shows that the lookup finds
    // listed methods only.
    expect(deliverySlipExpectedPaymentText(method, (id) => printLabel('en', id), isCustom)).toBe(text);
  });
});

describe('delivery slip', () => {
  // The texts are label, method label, method name, amount and details; undefined means the block
  // lacks that field.
  it.each<[DeliverySlipPayment, (string | undefined)[]]>([
    [{ ...settled, method: 'card' }, ['PAID', 'Card', 'card', '$12', 'Amount Due: $0']],
    [{ ...settled, methods: ['cash', 'UPI'] }, ['PAID', 'Multiple payment methods', 'cash', '$12', 'Amount Due: $0']],
    [
      { ...settled, status: 'unpaid', expectedMethod: 'cash' },
      ['TO COLLECT', undefined, undefined, '$12', 'Cash on Delivery'],
    ],
    [{ ...settled, status: 'unpaid', amount: 0 }, ['Amount Due', undefined, undefined, '$12', undefined]],
    [{ ...settled, status: 'refunded' }, ['REFUNDED', undefined, undefined, '', 'Amount Due: $0']],
  ])('tells the courier of %j', (payment, texts) => {
    const document = slip({ payment: { ...payment, formattedAmount: '$12', formattedAmountDue: '$0' } });
    const { label, methodLabel, methodName, amountText, detailsText } =
      getBlock(document, 'delivery-slip-payment') ?? {};
    expect([label?.primary, methodLabel?.primary, methodName?.text, amountText?.text, detailsText?.text]).toEqual(
      texts,
    );
    expect(isDeliverySlipDocument(sentWith(document))).toBe(true);
  });

  it('has notes and payment blocks only when there is something to say', () => {
    // The array must match in length too, so this also proves that notes and payment are absent.
    expect(slip({ payment: settled }).blocks).toMatchObject([
      { orderType: { code: 'delivery', value: { text: 'Delivery' } } },
      { phone: null, addressSource: 'customer', addressTruncatedChars: 2 },
      { rows: [{ direction: 'ltr', quantity: 2 }] },
    ]);
    // Index 2 would hold the items if the blank note had dropped its block; the cut count alone
    // keeps it.
    expect(slip({ noteTruncatedChars: 3 }).blocks[2]).toMatchObject({ note: null, noteTruncatedChars: 3 });
  });

  it('passes its guard only with the blocks in order', () => {
    const full = slip({ note: 'Ring twice', payment: { ...settled, formattedAmount: '$12' } });
    // Each digit is the index of a block in the full slip: 0 header, 1 contact, 2 notes, 3
    // payment, 4 items.
    const passes = (order: string) =>
      isDeliverySlipDocument({ ...full, blocks: [...order].map((index) => full.blocks[Number(index)]) });
    expect(['01234', '014', '01324', '0234', '10234', '012234', '0123'].filter(passes)).toEqual(['01234', '014']);
  });

  it('cuts notes between graphemes and cleans method names', () => {
    // The emoji takes two UTF-16 units, so 199 + 2 exceeds 200 and it goes whole, leaving 199.
    expect(clampDeliverySlipText(`${'a'.repeat(199)}🍕`)).toEqual({ text: 'a'.repeat(199), truncatedChars: 2 });
    expect(clampDeliverySlipText('a'.repeat(200)).truncatedChars).toBe(0);
    // Each run of braces, control characters and white space becomes one space, and the spaces at
    // the ends are trimmed.
    expect(sanitizeDeliverySlipPaymentMethod('{CUT}\tGift\n\u00a0card\u001b')).toBe('CUT Gift card');
    expect(sanitizeDeliverySlipPaymentMethod('x'.repeat(70))).toHaveLength(60);
  });
});
