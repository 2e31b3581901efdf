import { expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { generateBillNumber, generateOrderNumber } from '../../src/shop/orders/numbers.ts';
import { clock } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';

useShop();

function issue(number = generateOrderNumber()): string {
  sql('INSERT INTO orders (order_number) VALUES (?)').run(number);
  return number;
}

it.each([
  [{}, 'ORD-20260310-0001', 'INV-20260310-0001'],
  [{ order_number_prefix: 'T#1', invoice_number_prefix: '' }, 'T1-20260310-0001', '20260310-0001'],
  [
    { order_number_include_date: false, invoice_number_reset_period: 'monthly' },
    'ORD-20260310-0001',
    'INV-202603-0001',
  ],
  [
    {
      order_number_reset_daily: false,
      order_number_include_date: false,
      invoice_number_reset_period: 'financial_year',
    },
    'ORD-0001',
    'INV-FY2025-26-0001',
  ],
  [{ invoice_number_reset_period: 'never', invoice_number_include_period: false }, 'ORD-20260310-0001', 'INV-0001'],
])('numbers under %j as %s and %s', (settings, order, bill) => {
  upsertSettings(settings);
  expect([generateOrderNumber(), generateBillNumber()]).toEqual([order, bill]);
});

it('restarts with the business day, not at midnight', () => {
  upsertSettings({ business_day_start_time: '05:00' });
  issue();
  clock.set('2026-03-11T04:59:00-04:00');
  expect(issue()).toBe('ORD-20260310-0002');
  clock.advance({ minutes: 1 });
  expect(issue()).toBe('ORD-20260311-0001');
});

it('lifts a counter past the numbers already issued, but not past foreign ones', () => {
  issue();
  for (const tail of ['9999', '1234567890', '20000x']) issue(`ORD-20260310-${tail}`);
  upsertSettings({ order_number_reset_daily: false });
  expect(issue()).toBe('ORD-20260310-10000');
});
