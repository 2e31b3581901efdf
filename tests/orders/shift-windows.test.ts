/*
 * Checks which cash shifts overlap a time window, by opening a shift and then writing its closing
 * time straight into the database.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { getShiftWindow, listShiftsOverlapping } from '../../src/shop/orders/price-overrides.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();

it('counts a shift into a window from its opening to the very second of its close', async () => {
  const { id } = await openShift(shop.owner);
  const overlaps = (start: string, end: string) =>
    listShiftsOverlapping(`2026-03-10 ${start}`, `2026-03-10 ${end}`).length > 0;
  // While the shift is open it has no end, so a window hours later counts, but one that ends at
  // 12:00:00 does not.
  expect([overlaps('11:00:00', '12:00:00'), overlaps('20:00:00', '21:00:00')]).toEqual([false, true]);

  sql("UPDATE cash_sessions SET closed_at = '2026-03-10 15:00:00'").run();
  expect([overlaps('15:00:00', '16:00:00'), overlaps('15:00:01', '16:00:00')]).toEqual([true, false]);
  expect(getShiftWindow(id)).toMatchObject({ opened_by_name: 'Olive Owner', closed_at: '2026-03-10 15:00:00' });
});
