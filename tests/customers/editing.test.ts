import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { clock } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { rowsOf } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { BISHKEK, storeCustomer } from './fixtures.ts';

const shop = useShop({ setup: BISHKEK });

const INVALID_PHONE = 'Phone number is not valid. Use international format (e.g. +919876543210).';
const DUPLICATE = 'Customer with this phone already exists';
const BAD_BIRTHDAY = { error: 'Birthday must be a past date (YYYY-MM-DD)' };
const BAD_DISCOUNT = {
  error: 'Personal discount must be a percent above 0 and at most 100',
  code: 'PERSONAL_DISCOUNT_INVALID',
};

const audit = () => rowsOf('customer_audit_log').map((row) => [row.action, row.details_json]);

describe('creating', () => {
  it('stores the phone as E.164, draws a card number and audits what is worth money', async () => {
    const reply = await shop.owner.post('/api/customers', {
      name: ' Aida ',
      phone: '0700 123 456',
      country_code: '+1',
      notes: ' ',
      birthday: '2026-03-10',
      personal_discount_percent: '12,506',
    });
    expect(reply.status).toBe(201);
    expect(reply.body.customer).toMatchObject({
      id: expect.stringMatching(/^cust-/),
      name: 'Aida',
      phone: '+996700123456',
      country_code: '+996',
      email: null,
      notes: '',
      birthday_set_at: '2026-03-10 12:00:00',
      loyalty_code: expect.stringMatching(/^99\d{8}$/),
    });
    expect(audit()).toEqual([
      ['personal_discount_changed', '{"from":null,"to":12.51}'],
      ['birthday_changed', '{"from":null,"to":"2026-03-10"}'],
    ]);
  });

  it.each([
    [
      { name: ' ', phone: 'x' },
      { error: 'Name is required', message: 'Name is required' },
    ],
    [{ phone: '0700 12' }, { error: INVALID_PHONE, message: INVALID_PHONE }],
    [{ address: `${'a'.repeat(300)} ` }, { error: 'Customer address exceed maximum length of 300 characters' }],
    [{ name: '', birthday: '2000-02-30' }, BAD_BIRTHDAY],
    [{ birthday: '1899-12-31' }, BAD_BIRTHDAY],
    [{ birthday: '2026-03-11' }, BAD_BIRTHDAY],
    [{ birthday: 19900101 }, BAD_BIRTHDAY],
    [{ personal_discount_percent: '0.0' }, BAD_DISCOUNT],
    [{ personal_discount_percent: 100.001 }, BAD_DISCOUNT],
  ])('refuses case %# and writes nothing', async (fields, body) => {
    const reply = await shop.owner.post('/api/customers', { name: 'Aida', ...fields });
    expect([reply.status, reply.body]).toEqual([400, body]);
    expect(rowsOf('customers')).toEqual([]);
  });

  it('refuses a number that is held, also in its old national form', async () => {
    await addCustomer(shop.owner, { phone: '+996700123456' });
    storeCustomer('old', '0555 111222');
    for (const phone of ['0700123456', '0555111222']) {
      const reply = await shop.owner.post('/api/customers', { name: 'Bek', phone });
      expect([reply.status, reply.body]).toEqual([409, { error: DUPLICATE, message: DUPLICATE }]);
    }
  });

  it('brings a deleted customer back with the same card and birthday', async () => {
    storeCustomer('old-form', '0700123456', { is_active: 0, created_at: '2020-01-01 00:00:00' });
    const first = await addCustomer(shop.owner, { phone: '+996700123456', birthday: '1992-03-15', notes: 'Tall' });
    await shop.owner.delete(`/api/customers/${first.id}`).ok();
    expect((await shop.owner.delete(`/api/customers/${first.id}`)).status).toBe(404);

    const again = await addCustomer(await shop.as('cashier'), { name: 'Aida B', phone: '0700123456', birthday: '' });
    expect(again).toEqual({ ...first, name: 'Aida B', notes: null });
  });

  it('rolls the customer back when a later write fails', async () => {
    sql('DROP TABLE customer_audit_log').run();
    const reply = await shop.owner.post('/api/customers', { name: 'Aida', birthday: '1992-03-15' });
    const message = 'Failed to create customer';
    expect([reply.status, reply.body, rowsOf('customers')]).toEqual([500, { error: message, message }, []]);
  });
});

describe('updating', () => {
  it('refuses a number that a deleted customer holds, or anybody else in its misread form', async () => {
    const deleted = await addCustomer(shop.owner, { phone: '+996700123456' });
    await shop.owner.delete(`/api/customers/${deleted.id}`).ok();
    storeCustomer('misread', '+996996700123456');
    storeCustomer('other', '+996996700123457');
    for (const phone of ['0700123456', '0700123457']) {
      const reply = await shop.owner.put('/api/customers/misread', { phone });
      expect([reply.status, reply.body]).toEqual([409, { error: DUPLICATE }]);
    }
  });

  it('saves a guest whose number somebody else holds in its misread form', async () => {
    const aida = await addCustomer(shop.owner, { phone: '+996700123456' });
    storeCustomer('misread', '+996996700123456');
    await shop.owner.put(`/api/customers/${aida.id}`, { name: 'Aida B.', phone: '+996700123456' }).ok();
  });

  it('changes only what was sent, and frees a removed phone', async () => {
    const aida = await addCustomer(shop.owner, { phone: '0700123456', email: 'a@example.invalid' });
    const bek = await addCustomer(shop.owner, { name: 'Bek' });
    const put = (id: string, fields: object) => shop.owner.put(`/api/customers/${id}`, fields);

    expect((await put(bek.id, { phone: '0700123456' })).body).toEqual({ error: DUPLICATE });
    expect((await put(bek.id, { name: null })).body).toEqual({ error: 'Name is required' });
    expect((await put('nobody', {})).status).toBe(404);
    const address = 'a'.repeat(300);
    const moved = await put(aida.id, { country_code: '+7', address: `${address} ` }).ok();
    expect(moved.customer).toEqual({ ...aida, country_code: '+7', address });
    expect((await put(aida.id, { phone: aida.phone }).ok()).customer.country_code).toBe('+996');
    const cleared = await put(aida.id, { phone: null, country_code: '+1' }).ok();
    expect(cleared.customer).toMatchObject({ phone: null, country_code: null, email: 'a@example.invalid' });
    expect((await put(bek.id, { phone: '0700123456' }).ok()).customer.phone).toBe('+996700123456');
  });

  it('leaves a saved birthday and every discount to those who manage', async () => {
    const cashier = await shop.as('cashier');
    const aida = await addCustomer(shop.owner, { phone: '0700123456', personal_discount_percent: 10 });
    const path = `/api/customers/${aida.id}`;
    clock.advance({ minutes: 5 });

    const filled = await cashier.put(path, { birthday: '1992-03-15', personal_discount_percent: '10' }).ok();
    expect(filled.customer.birthday_set_at).toBe('2026-03-10 12:05:00');
    await cashier.put(path, { birthday: '1992-03-15' }).ok();
    for (const [call, code] of [
      [cashier.put(path, { birthday: null, name: '' }), 'BIRTHDAY_CHANGE_FORBIDDEN'],
      [cashier.put(path, { personal_discount_percent: 0 }), 'PERSONAL_DISCOUNT_FORBIDDEN'],
      [cashier.post('/api/customers', { name: 'Bek', personal_discount_percent: 5 }), 'PERSONAL_DISCOUNT_FORBIDDEN'],
    ] as const) {
      expect(await call).toMatchObject({ status: 403, body: { code } });
    }

    await shop.owner.put(path, { birthday: '', personal_discount_percent: '0' }).ok();
    expect(audit().slice(2)).toEqual([
      ['personal_discount_changed', '{"from":10,"to":null}'],
      ['birthday_changed', '{"from":"1992-03-15","to":null}'],
    ]);
  });
});

it('repairs old phones one by one, and removes rows without an id', async () => {
  storeCustomer('first', '0700123456');
  storeCustomer('second', '700 123 456');
  storeCustomer('spaced', '+996 555 111 222');
  storeCustomer('junk', '12');
  storeCustomer('deleted', '0777000111', { is_active: 0 });
  sql("INSERT INTO customers (name) VALUES ('No id')").run();
  expect(await shop.owner.get('/api/customers/alerts').ok()).toEqual({ invalidPhonesCount: 4 });

  const counts = await shop.owner.post('/api/customers/admin/repair-phones').ok();
  expect(counts).toEqual({ totalScanned: 4, normalizedCount: 2, unparseableCount: 1, conflictedCount: 1 });
  const left = await shop.owner.get('/api/customers?filter=invalid_phones').ok();
  expect(left.data).toMatchObject([{ id: 'junk' }, { id: 'second' }]);
  const cleaned = await shop.owner.delete('/api/customers/admin/cleanup').ok();
  expect(cleaned).toEqual({ message: 'Deleted 1 customers with null IDs' });
});
