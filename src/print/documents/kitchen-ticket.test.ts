/*
 * Checks how a kitchen ticket is built, which tickets its guard accepts, and which order lines
 * count as still to cook. One ticket with awkward input is built up front and read by several
 * tests; the guard tests make their variants from it through sentWith.
 */
import { describe, expect, it } from 'vitest';
import { isKotDocument } from './guards.ts';
import { buildKotDocument, isKotItemPending } from './kitchen-ticket.ts';
import { contextOf, sentWith } from './samples.test-support.ts';

/**
 * One addon for each outcome: a blank name is dropped, a quantity of 2 is kept, and a quantity of
 * 0 is left out while the name stays.
 */
const addons = [{ name: '' }, { name: 'Egg', quantity: 2 }, { name: 'Salt', quantity: 0 }];
/**
 * The quantity is not a number, which must come out as 0 on the ticket.
 */
const data = {
  stationName: 'Grill',
  order: { orderNumber: 'ORD-7', tableName: '', orderType: 'dine_in', orderNotes: ' Rush ' },
  items: [{ productName: 'Toast', quantity: Number.NaN, addons }],
};
const ticket = buildKotDocument(data, contextOf('en'));

describe('kitchen ticket', () => {
  it('holds the order and the lines to cook', () => {
    const [header, { rows }] = ticket.blocks;
    expect(header).toMatchObject({
      table: null,
      customer: null,
      orderType: { value: { text: 'Dine in' }, code: 'dine_in' },
      orderNotes: { text: { text: 'Rush' } },
    });
    expect(rows).toMatchObject([{ quantity: 0, name: { text: 'Toast' }, specialInstructions: null }]);
    // Strict, so that "Salt" must have no quantity key at all, not one set to undefined.
    expect(rows[0]?.addons).toStrictEqual([
      { text: 'Egg', direction: 'ltr', quantity: 2 },
      { text: 'Salt', direction: 'ltr' },
    ]);
  });

  it.each([
    ['drive_thru', 'DRIVE THRU'],
    ['constructor', 'CONSTRUCTOR'],
  ])('spells out the unlisted order type %s', (orderType, text) => {
    // The code has no wording of its own, so its underscore becomes a space and its letters
    // capitals. "constructor" guards against finding an inherited object key.
    expect(buildKotDocument({ order: { orderType } }, contextOf('en')).blocks[0].orderType?.value.text).toBe(text);
  });

  it('is labelled in the first language only', () => {
    const [header] = buildKotDocument(data, contextOf('de', 'en')).blocks;
    // Equality is strict here, so a label that also carried the second language would fail.
    expect(header.timeLabel).toStrictEqual({ conceptId: 'print.time', primary: 'de:Time' });
  });

  it('passes its guard, also without any data or without notes', () => {
    const empty = buildKotDocument({}, contextOf('en'));
    expect([sentWith(ticket), sentWith(empty), sentWith(ticket, 'blocks.0.orderNotes')].every(isKotDocument)).toBe(
      true,
    );
  });

  it.each<[string, unknown]>([
    ['languages', ['en', 'de']],
    ['blocks', ticket.blocks.toReversed()],
    ['blocks.2', ticket.blocks[1]],
    ['blocks.0.table', undefined],
    ['blocks.1.rows.0.specialInstructions', undefined],
  ])('is refused with another %s', (path, value) => {
    // Each row breaks one rule: a second language, swapped blocks, a third block, and two fields
    // that may be null but not undefined.
    expect(isKotDocument(sentWith(ticket, path, value))).toBe(false);
  });

  it('takes only lines that are still to cook', () => {
    const done = ['ready', 'served', 'completed', 'cancelled', 'voided', 'void_adjustment', 'refunded'];
    // Null stands for a line without a status, which still has to be cooked.
    expect([...done, 'pending', 'preparing', null].filter(isKotItemPending)).toEqual(['pending', 'preparing', null]);
  });
});
