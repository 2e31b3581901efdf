/*
 * Checks the management of kitchen stations through the owner's API: which station holds a
 * category, how loosely typed fields are stored, what is refused and who may staff a station. The
 * tests share one rule, that a category belongs to one station in service at a time, so saving one
 * station can change another. Answers are therefore compared with the other station's view or with
 * the whole stored table.
 */
import { expect, it } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { useKitchen } from './kitchen.ts';

const { shop, kitchen } = useKitchen();

const PATH = '/api/kitchen-stations';
const create = (body: object) => shop.owner.post(PATH, body);
const edit = (station: Json, body: object) => shop.owner.put(`${PATH}/${station.id}`, body);
const view = async (station: Json) => (await shop.owner.get(`${PATH}/${station.id}`).ok()).kitchenStation;
const stored = () => sql('SELECT * FROM kitchen_stations').all();

it('gives a category to the station that claimed it last, also by coming back into service', async () => {
  const { food } = kitchen.menu;
  const takenFrom = ({ id, name }: Json) => [{ station_id: id, station_name: name, category_ids: [food.id] }];
  // The same id is sent twice, once padded with blanks, and must be stored a single time.
  const oven = await create({ name: 'Oven', category_ids: [food.id, ` ${food.id} `] }).ok();
  expect(oven.kitchenStation).toMatchObject({ category_ids: JSON.stringify([food.id]), printer_port: 9100 });
  expect([oven.reassignedFrom, (await view(kitchen.grill)).category_ids]).toEqual([takenFrom(kitchen.grill), '[]']);

  // Deleting takes the station off the list but keeps its row, so it can still be edited by its id
  // below.
  await shop.owner.delete(`${PATH}/${oven.kitchenStation.id}`).ok();
  expect((await shop.owner.get(PATH).ok()).kitchenStations.map(({ name }: Json) => name)).toEqual(['Bar', 'Grill']);
  // The oven still has the category in its own list but is out of service, so nothing counts as
  // taken. Renaming it does not claim the category back either; only `is_active: true` does.
  expect((await edit(kitchen.grill, { category_ids: [food.id] }).ok()).reassignedFrom).toEqual([]);
  expect((await edit(oven.kitchenStation, { name: 'Oven 2' }).ok()).reassignedFrom).toEqual([]);
  expect((await edit(oven.kitchenStation, { is_active: true }).ok()).reassignedFrom).toEqual(takenFrom(kitchen.grill));
});

it('stores loose values as they were sent', async () => {
  // An empty description becomes null on creation, while the edit below keeps it as an empty text.
  const { kitchenStation } = await create({ name: 2, description: '', printer_name: true, printer_port: 0 }).ok();
  expect(kitchenStation).toMatchObject({ name: '2', description: null, printer_name: '1', category_ids: null });
  const edited = await edit(kitchenStation, {
    description: '',
    sort_order: null,
    printer_port: null,
    is_active: false,
  });
  // What is spread in from the creation includes `printer_port`, so a null sent for the port
  // leaves the old one in place, whereas a null `sort_order` is stored.
  expect(edited.body.kitchenStation).toEqual({ ...kitchenStation, description: '', sort_order: null, is_active: 0 });
});

it('refuses bad fields and takes nothing from anyone', async () => {
  const { drinks, food } = kitchen.menu;
  // An inactive category is refused like one that does not exist.
  sql('UPDATE categories SET is_active = 0 WHERE id = ?').run(drinks.id);
  const before = stored();
  for (const [fields, error] of [
    [{ category_ids: null }, 'category_ids must be an array of valid category IDs'],
    [{ category_ids: [food.id, ' '] }, 'category_ids must be an array of valid category IDs'],
    [{ category_ids: [drinks.id] }, 'One or more category_ids do not match an existing category'],
    [{ printer_id: 7 }, 'printer_id must be a valid printer ID or null'],
    [{ printer_id: 'none' }, 'printer_id does not match an existing printer'],
    [{ description: {} }, 'description must be text or a number'],
  ] as const) {
    // The body is valid but for the one bad field and claims the grill's food, so a write made
    // before the check would show up in the comparison at the end.
    const body = { name: 'New', category_ids: [food.id], ...fields };
    expect(await create(body)).toMatchObject({ status: 400, body: { error } });
    expect(await edit(kitchen.grill, body)).toMatchObject({ status: 400, body: { error } });
  }
  expect((await create({})).body.error).toBe('Name is required');
  expect((await edit({ id: 'none' }, {})).status).toBe(404);
  expect((await kitchen.chef.get(PATH)).status).toBe(403);
  expect((await shop.owner.delete(`${PATH}/${kitchen.bar.id}`)).body.error).toBe(
    'Cannot delete station with assigned tables',
  );
  expect(stored()).toEqual(before);
  // The drinks are still inactive and were refused for the grill a moment ago, yet the bar may
  // send them.
  await edit(kitchen.bar, { category_ids: [drinks.id] }).ok();
});

it('is staffed by active chefs, and whoever leaves stays limited', async () => {
  const { bar, barista, chef } = kitchen;
  const staff = (user_ids: unknown) => shop.owner.put(`${PATH}/${bar.id}/users`, { user_ids });
  // A repeated id is refused with the same words as an account that is no chef.
  for (const [ids, error] of [
    [chef.id, 'user_ids must be an array'],
    [[''], 'user_ids must contain at most 100 valid user IDs'],
    [[shop.owner.id], 'Kitchen stations can only be assigned to active chef accounts'],
    [[chef.id, chef.id], 'Kitchen stations can only be assigned to active chef accounts'],
  ]) {
    expect(await staff(ids)).toMatchObject({ status: 400, body: { error } });
  }
  // Cleared for everyone, so that the marks found below can only come from the next save.
  sql('UPDATE users SET station_assignments_configured = 0').run();
  const users = [{ id: chef.id, name: 'chef', role: 'chef' }];
  expect(await staff([chef.id]).ok()).toEqual({ users });
  expect(await view(bar)).toMatchObject({ users, printer: null, tables: [{ number: 'B1' }] });
  // Both the chef who joined and the barista who left are marked. The mark is what keeps the
  // barista, now without a station, from falling back to an unlimited view.
  expect(sqlValue('SELECT name FROM users WHERE station_assignments_configured ORDER BY name').all()).toEqual([
    'barista',
    'chef',
  ]);
  expect((await barista.get('/api/kds/orders')).status).toBe(403);
});
