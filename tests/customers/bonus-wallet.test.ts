import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { getLoyaltyBonusSummary } from '../../src/shop/customers/bonus-summary.ts';
import { addLedgerEntry, getWalletBalance } from '../../src/shop/customers/wallet.ts';
import { addCustomer, giveBonus } from '../support/customers.ts';
import { rowsOf } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { BISHKEK, storeBill, storeCustomer, storeOrder } from './fixtures.ts';

const shop = useShop({ setup: BISHKEK });

const CATCH_UP = '/api/settings/loyalty/welcome-bonus/catch-up';
const IMPORT = '/api/customers/loyalty-import';

const setLoyalty = (settings: object) => shop.owner.put('/api/settings/loyalty', settings).ok();

function book(customer_id: string, type: 'credit' | 'debit', amount: number, bill_id: number | null, description = '') {
  addLedgerEntry({ customer_id, type, amount, bill_id, description }, now());
}

it('reads a balance without floating-point dust, and never below zero', async () => {
  storeCustomer('aida', '+996700123456');
  const bill = storeBill(storeOrder({}).id, { customer_id: 'aida' });
  storeBill(storeOrder({ customer_id: 'aida' }).id);
  book('aida', 'credit', 4.1, bill);
  book('aida', 'debit', 1.1, bill);
  expect(await shop.owner.get('/api/customers/aida/wallet').ok()).toMatchObject({
    balance: 3,
    transactions: [{ type: 'debit' }, { type: 'credit' }],
    bills: [{ id: bill, points_earned: 4.1, points_redeemed: 1.1 }],
    summary: { totalSpent: 10, totalPointsEarned: 4.1, totalPointsRedeemed: 1.1 },
  });
  expect((await shop.owner.get('/api/customers').ok()).data[0].wallet_balance).toBe(3);
  book('aida', 'debit', 5, null);
  expect(getWalletBalance('aida')).toBe(0);
});

describe('welcome bonus', () => {
  it('is paid once for a number and once to a customer, whatever happens to them', async () => {
    await setLoyalty({ welcome_bonus: 100 });
    const aida = await addCustomer(shop.owner, { phone: '0700123456' });
    await shop.owner.delete(`/api/customers/${aida.id}`).ok();
    await addCustomer(shop.owner, { phone: '0700123456' });
    await shop.owner.put(`/api/customers/${aida.id}`, { phone: '0700123457' }).ok();
    await addCustomer(shop.owner, { name: 'Heir of the number', phone: '0700123456' });
    await giveBonus(shop.owner, { name: 'Imported', phone: '0700123458' }, 0);
    const late = await addCustomer(shop.owner, { name: 'Phone comes later' });
    await shop.owner.put(`/api/customers/${late.id}`, { phone: '0700123459' }).ok();

    expect(await shop.owner.get(CATCH_UP).ok()).toEqual({ customers: 1 });
    expect(await shop.owner.post(CATCH_UP).ok()).toEqual({ customers: 1, amount: 100 });
    expect(await shop.owner.post(CATCH_UP).ok()).toEqual({ customers: 0, amount: 0 });
    const credit = { amount: 100, description: 'Welcome bonus' };
    expect(rowsOf('loyalty_ledger')).toMatchObject([aida, late].map(({ id }) => ({ ...credit, customer_id: id })));
  });

  it('needs loyalty on and a bonus set', async () => {
    expect(await shop.owner.post(CATCH_UP)).toMatchObject({ status: 409, body: { code: 'NO_WELCOME_BONUS' } });
    await setLoyalty({ welcome_bonus: 100, loyalty_enabled: false });
    await addCustomer(shop.owner, { phone: '0700123456' });
    expect(await shop.owner.post(CATCH_UP)).toMatchObject({ status: 409, body: { code: 'LOYALTY_OFF' } });
    expect(await shop.owner.get(CATCH_UP).ok()).toEqual({ customers: 1 });
  });
});

describe('import', () => {
  const entries = [
    { name: 'Renamed', phone: '0700123456', balance: '10.1' },
    { name: ' New ', phone: '0700123457', balance: 0.204 },
    { name: 'Empty', phone: '0700123458', balance: null },
    { name: 'Twice', phone: '+996700123457', balance: 1 },
    { name: 'Debt', phone: '0700123459', balance: -1 },
    { name: 'Comma', phone: '0700123459', balance: '1,5' },
    { name: 'No balance', phone: '0700123459' },
    { name: ' ', phone: '0700123459', balance: 1 },
    null,
  ];
  const invalid = ['Twice', 'Debt', 'Comma', 'No balance', '0700123459', ''];

  it('previews exactly what it then does, and takes a number only once', async () => {
    await setLoyalty({ welcome_bonus: 100 });
    storeCustomer('aida', '+996700123456', { is_active: 0 });
    const run = (dry_run?: unknown) => shop.owner.post(IMPORT, { source: ' Old app ', entries, dry_run }).ok();
    const counts = { matched: 1, created: 2, credited: 2, amount: 10.3, alreadyImported: 0, invalid };

    expect(await run('false')).toEqual(counts);
    expect([rowsOf('customers').length, rowsOf('customer_audit_log').length]).toEqual([1, 0]);
    expect(await run(false)).toEqual(counts);
    expect(await run(false)).toEqual({ matched: 0, created: 0, credited: 0, amount: 0, alreadyImported: 3, invalid });
    expect(rowsOf('customers')).toMatchObject([{ name: 'aida', is_active: 0 }, { name: 'New' }, { name: 'Empty' }]);
    const description = 'Imported balance (Old app)';
    expect(rowsOf('loyalty_ledger')).toMatchObject([10.1, 0.2].map((amount) => ({ amount, description })));
  });

  it('knows again whom an older version stored under a misread number, and corrects it if that is safe', async () => {
    upsertSettings({ country: 'DE' });
    const run = (...phones: string[]) => {
      const guests = phones.map((phone) => ({ name: 'Guest', phone, balance: 5 }));
      return shop.owner.post(IMPORT, { source: 'Old', entries: guests, dry_run: false }).ok();
    };
    // The list had the first two without their "+". The third may be a landline, or a French mobile number without it.
    await run('+494915112345678', '+494915112345679', '+4933612345678', '+4915123456789');
    storeCustomer('newcomer', '+4915112345679');

    const texan = '+15123456789';
    const again = () => run('4915112345678', '4915112345679', '33612345678', texan);
    const preview = { source: 'Old', entries: [{ name: 'Guest', phone: '4915112345678', balance: 5 }], dry_run: true };
    expect(await shop.owner.post(IMPORT, preview).ok()).toMatchObject({ alreadyImported: 1 });
    expect(rowsOf('customers')).toMatchObject([{ phone: '+494915112345678' }, {}, {}, {}, {}]);
    expect(await again()).toMatchObject({ created: 1, credited: 1, alreadyImported: 3 });
    expect(await again()).toMatchObject({ created: 0, credited: 0, alreadyImported: 4 });
    const kept = ['+494915112345679', '+4933612345678', '+4915123456789', '+4915112345679', texan];
    expect(rowsOf('customers')).toMatchObject(['+4915112345678', ...kept].map((phone) => ({ phone })));
  });

  it('takes up to 5000 guests from a named source', async () => {
    const guests = Array.from({ length: 5001 }, (_, n) => ({ name: 'G', phone: `0${700100000 + n}`, balance: 0.1 }));
    const run = async (source: string, entries: unknown) =>
      (await shop.owner.post(IMPORT, { source, entries, dry_run: false })).body;
    expect(await run(' ', [])).toEqual({ error: 'source is required' });
    expect(await run('Old', guests)).toEqual({ error: 'entries must be a list of 1 to 5000 guests' });
    expect(await run('Old', guests.slice(1))).toMatchObject({ created: 5000, amount: 500 });
  });
});

it('sums up the programme for a window', async () => {
  await setLoyalty({ welcome_bonus: 100, global_cashback_percent: 5 });
  const aida = await addCustomer(shop.owner, { phone: '0700123456' });
  await giveBonus(shop.owner, { name: 'Bek', phone: '0700123457' }, 300);
  const bill = storeBill(storeOrder({ customer_id: aida.id }).id, { paid_amount: 200 });
  storeBill(storeOrder({}).id, { paid_amount: 50 });
  const earlier = storeBill(storeOrder({}).id, { paid_at: '2026-03-09 23:59:59' });
  for (const [bill_id, amount_cents] of [
    [bill, 2000],
    [earlier, 500],
  ]) {
    const by = { approved_by: shop.owner.id, created_by: shop.owner.id };
    insertRow<Record<string, unknown>>('refunds', { bill_id, amount_cents, method: 'cash', ...by, created_at: now() });
  }
  book(aida.id, 'credit', 10, bill, 'Cashback on bill 1');
  book(aida.id, 'debit', 40, bill, 'Payment for bill 1');
  book(aida.id, 'credit', 20, bill, 'Refund credit for bill 1');

  expect(getLoyaltyBonusSummary('2026-03-10 00:00:00', '2026-03-11 00:00:00')).toEqual({
    ...{ enabled: true, welcomeBonus: 100, cashbackPercent: 5, welcomeIssued: 100, welcomeCount: 1 },
    ...{ cashbackIssued: 10, cashbackBills: 1, refundCredits: 20, redeemed: 40, redeemedBills: 1, outstanding: 390 },
    ...{ membersTotal: 2, newMembers: 2, activeMembers: 1, memberBills: 1, memberSales: 180 },
    ...{ totalBills: 2, totalSales: 225 },
    topBalances: [
      { customerId: expect.any(String), name: 'Bek', phone: '+996700123457', balance: 300 },
      { customerId: aida.id, name: 'Aida', phone: '+996700123456', balance: 90 },
    ],
  });
});
