/*
 * Checks carts that are held for a table: saving, listing and discarding them, the limits on their
 * content, and the table status that follows. A cart is saved under its table's id, while a
 * discard also names the cart, so that an outdated screen cannot remove a newer one. Statuses are
 * read back after each step, and damaged rows are written by SQL because the interface would
 * refuse them.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { clock } from '../support/clock.ts';
import { addTable, CART_LINE, holdCart, seatOrder, statusOf } from '../support/floor.ts';
import { addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();
const hold = (tableId: string, changes?: object) => holdCart(shop.owner, tableId, changes);
const list = () => shop.owner.get('/api/held-orders').ok();
const discard = async (tableId: string, id: string) =>
  (await shop.owner.delete(`/api/held-orders/${tableId}?heldOrderId=${id}`).ok()).deleted;
const withLine = (changes: object) => ({ items: [{ ...CART_LINE, ...changes }] });

it('keeps one cart a table, which a stale id cannot delete', async () => {
  const tableId = await addTable(shop.owner, 'T1');
  const first = await hold(tableId).ok();
  clock.advance({ minutes: 5 });
  const { items } = withLine({ colour: 'kept as sent' });
  // Saving again replaces the first cart and gives a new id, which makes the first one stale. The
  // number 7 comes back as the string "7", the repeated charge id only once, and the unknown field
  // "colour" untouched.
  const { id } = await hold(tableId, { items, customerId: 7, waivedChargeIds: ['bag', 'bag'] }).ok();

  expect(await discard(tableId, first.id)).toBe(false);
  expect(statusOf(tableId)).toBe('held');
  const cart = { id, tableId, items, customerId: '7', guestCount: 1, orderNotes: '', heldAt: '2026-03-10 12:00:00' };
  expect(await list()).toEqual({
    orders: [{ ...cart, waivedChargeIds: ['bag'], optedInChargeIds: [] }],
    skippedCount: 0,
  });

  expect(await discard(tableId, id)).toBe(true);
  expect(statusOf(tableId)).toBe('available');
});

it('gives a table with a running order back as occupied', async () => {
  const tableId = await addTable(shop.owner, 'T1');
  seatOrder(tableId);
  const { id } = await hold(tableId).ok();
  // A cart takes precedence over the running order in the status. The order is still there
  // underneath, so discarding the cart must lead back to occupied, not to available.
  expect(statusOf(tableId)).toBe('held');
  await discard(tableId, id);
  expect(statusOf(tableId)).toBe('occupied');
});

// The long texts and the list of 51 charge ids are each one past their limit. "Bag" fails for its
// capital alone, since "bag" is accepted elsewhere.
it.each([
  [{ tableId: 5 }, 'tableId must be a non-empty string'],
  [{ items: [] }, 'items must contain between 1 and 100 items'],
  [{ items: [null] }, 'Each held-order item must have a valid id'],
  [withLine({ product: { id: ' ' } }), 'Each held-order item must have a valid product'],
  [withLine({ quantity: '1' }), 'Each held-order item must have a positive quantity'],
  [withLine({ quantity: 1.5 }), 'Fractional held-order items must reference a catalog product'],
  [withLine({ addons: undefined }), 'Held-order item addons must be an array of valid addons'],
  [withLine({ special_instructions: null }), 'Item special instructions must be a string'],
  [withLine({ special_instructions: 'x'.repeat(101) }), 'Item notes exceed maximum length of 100 characters'],
  [{ customerId: 0 }, 'customerId must be a valid identifier'],
  [{ guestCount: null }, 'guestCount must be a positive integer'],
  [{ orderNotes: 'x'.repeat(201) }, 'Order notes exceed maximum length of 200 characters'],
  [{ waivedChargeIds: Array(51).fill('bag') }, 'waivedChargeIds must contain at most 50 charge ids'],
  [{ optedInChargeIds: ['Bag'] }, 'optedInChargeIds must contain valid charge ids'],
])('refuses a malformed cart: %#', async (changes, error) => {
  expect(await hold('any', changes)).toMatchObject({ status: 400, body: { error } });
});

it('takes a fraction only of a product that is sold by measure', async () => {
  const half = async (changes: object) =>
    withLine({ product: await addProduct(shop.owner, { ...changes }), quantity: 0.5 });
  // Without further settings a product is sold in whole units, so 0.5 is refused. The second
  // product differs in its unit and in allowing fractions.
  expect((await hold('any', await half({}))).body.error).toContain('fractional quantities are not allowed');
  await hold('any', await half({ name: 'Beans', sale_unit: 'kg', allow_fractional_quantity: true })).ok();
});

it('lists around stored rows that are damaged', async () => {
  await hold('broken').ok();
  await hold('odd').ok();
  // An item that is no object makes the whole cart unreadable. It is left out and counted, and the
  // other cart is still listed.
  sql("UPDATE held_orders SET items = '[1]' WHERE table_id = 'broken'").run();
  // This damage can be repaired on reading: 0 guests become 1, and one bad charge id empties the
  // list, "bag" included.
  sql(`UPDATE held_orders SET guest_count = 0, waived_charge_ids = '["bag", "!"]'`).run();
  expect(await list()).toMatchObject({
    skippedCount: 1,
    orders: [{ tableId: 'odd', guestCount: 1, waivedChargeIds: [] }],
  });
});

it('counts saves and deletes against one budget', async () => {
  // These discards find no cart, yet each uses up one of 60 writes. The save that follows is the
  // 61st.
  for (let write = 0; write < 60; write++) await discard('any', 'none');
  expect((await hold('any')).status).toBe(429);
});
