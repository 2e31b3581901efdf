/*
 * Checks the counter settings through their HTTP interface: how input is tidied, how the list is
 * ordered, and who may change it. One helper adds a counter from defaults and another reads back
 * only the names, so a test can compare the order directly.
 */
import { expect, it } from 'vitest';
import { useShop } from '../support/shop.ts';

const shop = useShop();
const add = (changes: object = {}) => shop.owner.post('/api/counters', { name: 'Front', role: 'ordering', ...changes });
const names = async (query = '') =>
  (await shop.owner.get(`/api/counters${query}`).ok()).counters.map(({ name }: { name: string }) => name);

it('lists the active counters by their order, then by name', async () => {
  // Name and role lose their outer spaces, the role also its capital, and an order that is no
  // whole number becomes 0.
  const { counter } = await add({ name: ' Till ', role: ' Payment ', sort_order: 2.5 }).ok();
  expect(counter).toMatchObject({ name: 'Till', role: 'payment', sort_order: 0, is_active: 1 });
  await add().ok();
  await add({ name: 'Window', sort_order: '-3', is_active: 'false' }).ok();
  expect(await names()).toEqual(['Front', 'Till']);
  // Window leads with -3, sent as a string. Front and Till both have 0, so their names decide.
  expect(await names('?all=true')).toEqual(['Window', 'Front', 'Till']);
});

it('changes only what can be read, and deletes for good', async () => {
  const { counter } = await add({ sort_order: 4 }).ok();
  const path = `/api/counters/${counter.id}`;
  const changed = await shop.owner.put(path, { role: 'combined', sort_order: 'last', is_active: 'no' }).ok();
  // Neither "last" nor "no" can be read, so order 4 and the active state stay. A null name, by
  // contrast, is refused.
  expect(changed.counter).toEqual({ ...counter, role: 'combined' });

  expect((await shop.owner.put(path, { name: null })).body.error).toBe('Counter name must be 1-100 characters');
  expect((await add({ name: 'x'.repeat(101) })).body.error).toBe('Counter name is required (1-100 characters)');
  expect((await add({ role: 'cashier' })).body.error).toBe('Counter role must be ordering, payment, or combined');

  await shop.owner.delete(path).ok();
  expect(await shop.owner.get(path)).toMatchObject({ status: 404, body: { error: 'Counter not found' } });
});

it('is read by everyone and changed by the owner alone', async () => {
  await (await shop.as('chef')).get('/api/counters').ok();
  const manager = await shop.as('manager');
  // The empty bodies and the unknown id would fail as well, so a 403 shows that the role is
  // checked first.
  for (const call of [
    manager.post('/api/counters', {}),
    manager.put('/api/counters/x', {}),
    manager.delete('/api/counters/x'),
  ]) {
    expect(await call).toMatchObject({
      status: 403,
      body: { error: 'Only the store owner can modify counter configuration' },
    });
  }
});
