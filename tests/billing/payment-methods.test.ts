/*
 * Covers the shop's own payment methods from creation to removal, through their endpoint and
 * through real sales that use them. Small helpers add a method, pay a new bill with given payment
 * lines, and merge one method into another. Usage comes from recorded payments, so the tests sell
 * first and then try to delete or merge.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { expectRefusal, rows, stored } from './books.ts';

const PATH = '/api/payment-methods';

let product: Json;
const shop = useShop({
  async prepare({ owner }) {
    product = await addProduct(owner);
  },
});

const add = async (name: string) => (await shop.owner.post(PATH, { name }).ok()).payment_method;
const paidBy = async (...payments: Json[]) => (await sell(shop.owner, [line(product)], { payments })).bill;
/**
 * The target is either target_id for another custom method or target_type for a built-in one such
 * as card.
 */
const merge = ({ id }: Json, target: object) => shop.owner.post(`${PATH}/${id}/merge`, target);

it('keeps names tidy, distinct and clear of the built-in ones', async () => {
  const transfer = await add('  Bank   Transfer ');
  expect([transfer, await add('Voucher')]).toMatchObject([
    { name: 'Bank Transfer', sort_order: 10, is_active: true, usage_count: 0 },
    { sort_order: 20 },
  ]);
  const put = (changes: object) => shop.owner.put(`${PATH}/${transfer.id}`, changes);
  // A new spelling of its own name is no duplicate. This also switches the method off, which the
  // checks below rely on.
  await put({ name: 'BANK transfer', is_active: 0 }).ok();
  await expectRefusal(() => put({ sort_order: -1 }), 400, 'Invalid sort order');
  // Promise.all keeps the order of the names. 'bank transfer' clashes although that method is
  // inactive and written in another case, and the Russian word for wallet is reserved just like
  // CASH. The blank name has no code, so its status is compared instead.
  const refusals = await Promise.all(
    ['bank transfer', ' CASH', 'Кошелёк', ' '].map((name) => shop.owner.post(PATH, { name })),
  );
  expect(refusals.map(({ status, body }) => body.code ?? status)).toEqual([
    'PAYMENT_METHOD_DUPLICATE',
    'PAYMENT_METHOD_RESERVED',
    'PAYMENT_METHOD_RESERVED',
    400,
  ]);

  const listed = async (role: 'cashier' | 'manager') =>
    (await (await shop.as(role)).get(`${PATH}?include_inactive=true`).ok()).payment_methods.map(
      ({ name, usage_count }: Json) => [name, usage_count],
    );
  // A cashier gets neither inactive methods nor usage counts, even with include_inactive=true.
  expect(await listed('cashier')).toEqual([['Voucher', undefined]]);
  expect(await listed('manager')).toEqual([
    ['BANK transfer', 0],
    ['Voucher', 0],
  ]);
  await expect(paidBy({ method: 'bank transfer' })).rejects.toThrow('Unsupported or inactive');
  await shop.owner.delete(`${PATH}/${transfer.id}`).ok();
  expect(rows('payment_methods')).toMatchObject([{ name: 'Voucher' }]);
});

it('merges a used method with its payments and references, unless a reference would clash', async () => {
  const [old, app] = [await add('Перевод'), await add('App')];
  // One line finds the method by its name in lower case and the other by its id sent as a string.
  // Both count, hence the 2 recorded payments.
  const bill = await paidBy(
    { method: 'перевод', amount: 2, transaction_id: 'T1' },
    { method: 'custom', payment_method_id: String(old.id), amount: 3 },
  );
  const inUse = 'This method has 2 recorded payments. Disable or merge it instead.';
  await expectRefusal(() => shop.owner.delete(`${PATH}/${old.id}`), 409, inUse);
  await expectRefusal(() => merge(old, { target_id: old.id }), 400, 'Choose a different merge target');
  // Reference T1 now exists under card too, on another bill. Moving the old method to card would
  // give card the same reference twice, so that merge is refused while the one into App succeeds.
  await paidBy({ method: 'card', transaction_id: 'T1' });
  const clash = 'The methods contain the same transaction reference and cannot be merged automatically';
  await expectRefusal(() => merge(old, { target_type: 'card' }), 409, clash);

  expect(await merge(old, { target_id: app.id }).ok()).toMatchObject({
    merge: { source_name: 'Перевод', target_name: 'App', affected_payments: 2 },
    payment_methods: [{ name: 'App', usage_count: 2 }],
  });
  // The reference row has to follow the payments, and its method key holds the id of the target.
  expect(rows('payment_transaction_refs', `bill_id = '${bill.id}'`)).toMatchObject([{ method: `custom:${app.id}` }]);

  const voucher = await add('Voucher');
  const other = await paidBy({ method: 'Voucher' });
  await merge(voucher, { target_type: 'card' }).ok();
  // A built-in target has no payment_method_id, so the merged entry must lose that field and
  // change its method name, with all else kept.
  const { payment_method_id, ...entry } = other.payment_details[0];
  expect(JSON.parse(stored('bills', other).payment_details)).toEqual([{ ...entry, method: 'Card' }]);
  expect((await shop.owner.get(`${PATH}/merge-history`).ok()).merges).toMatchObject([{ target_name: 'Card' }, {}]);
});
