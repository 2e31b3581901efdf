/*
 * Runs each list of lines through both derivations at once, so that the order's status and the
 * board's cannot drift apart unnoticed. A separate case covers which terminal lines a receipt
 * leaves out.
 */
import { expect, it } from 'vitest';
import { deriveOrderStatusFromItems, isExcludedFromBillReceipt, projectBoardStatusFromItems } from './item-statuses.ts';

const lines = (...statuses: (string | null)[]) => statuses.map((status) => ({ status, quantity: 1 }));

// The two differ only for "served", which a board drops. Lines with quantity 0 and null entries
// count for nothing: a pending line of quantity 0 beside a ready one still gives "ready".
it.each([
  [lines('ready', 'served'), 'ready', 'ready'],
  [lines('ready', 'pending'), 'preparing', 'preparing'],
  [lines('served', 'pending'), 'preparing', 'preparing'],
  [lines('served', 'completed', 'cancelled'), 'served', null],
  [lines('pending', null, 'unheard of'), 'pending', 'pending'],
  [[{ status: 'served', quantity: 0 }, ...lines('pending')], 'pending', 'pending'],
  [[{ status: 'pending', quantity: 0 }, null, ...lines('ready')], 'ready', 'ready'],
  [lines('cancelled', 'voided', 'void_adjustment', 'refunded'), null, null],
  ['no list', null, null],
])('derives from %j the status %s, on a board %s', (items, status, onBoard) => {
  expect([deriveOrderStatusFromItems(items), projectBoardStatusFromItems(items)]).toEqual([status, onBoard]);
});

it('keeps a refunded line on the receipt, and no other terminal one', () => {
  const statuses = ['cancelled', 'voided', 'void_adjustment', 'refunded', 'served', null];
  expect(statuses.filter(isExcludedFromBillReceipt)).toEqual(['cancelled', 'voided', 'void_adjustment']);
});
