/*
 * Exercises add-on groups over HTTP against one prepared group, Milk, whose two active add-ons
 * exactly meet its minimum selection of 2. That tight fit makes the loss of either one a
 * violation, which the tests on bounds build on. A group update with a list replaces the whole
 * set, while the add-on routes change a single row, and the tests contrast the two. Stock effects
 * are read back as ledger movements.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { addAddonGroup } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { manualTaxForm } from '../support/tax.ts';
import { expectRefused, movements, watchCaptures } from './stored.ts';

let milk: Json;
let oat: Json;
let soy: Json;
const shop = useShop({
  async prepare({ owner }) {
    const stocked = { track_inventory: 'y', stock_quantity: '12', low_stock_threshold: 2 };
    const addons = [
      { name: 'Oat', price: '0.5', tax_behavior: 'exempt', ...stocked },
      { name: 'Soy', stock_quantity: 0 },
    ];
    milk = await addAddonGroup(owner, {
      name: 'Milk',
      is_required: 'yes',
      min_selection: '2',
      max_selection: 3,
      addons,
    });
    [oat, soy] = milk.addons;
  },
});

/**
 * A function, because `milk` has no value until the preparation has run.
 */
const groupPath = () => `/api/addon-groups/${milk.id}`;
const putGroup = (body: object) => shop.owner.put(groupPath(), body);
const postAddon = (body: object) => shop.owner.post(`${groupPath()}/addons`, body);
const putAddon = (addon: Json, body: object) => shop.owner.put(`${groupPath()}/addons/${addon.id}`, body);
const deleteAddon = (addon: Json) => shop.owner.delete(`${groupPath()}/addons/${addon.id}`);
const bounds = (message: string) => ({ errors: { min_selection: [message] } });

it('reads values leniently, and reports every bad field at once', async () => {
  expect(milk).toMatchObject({
    is_required: true,
    allow_multiple_quantities: false,
    min_selection: 2,
    is_active: true,
  });
  expect(oat).toMatchObject({
    price: 0.5,
    track_inventory: true,
    stock_quantity: 12,
    inherit_parent_tax_category: true,
  });
  expect(soy).toMatchObject({ price: 0, track_inventory: false, sort_order: 1, tax_behavior: 'country_default' });

  const stranger = (await addAddonGroup(shop.owner, { addons: [{ name: 'Foreign' }] })).addons[0];
  // Watching starts before the request, and the five bad fields together yield a single capture.
  const captured = watchCaptures();
  await expectRefused(() => putGroup({ name: null, sort_order: 1.5, addons: [null, { ...stranger, price: -1 }] }), {
    errors: {
      name: ['name is required'],
      sort_order: ['sort_order must be a non-negative integer'],
      'addons.0.name': ['addons.0.name is required'],
      'addons.1.id': ['addon id must belong to this group'],
      'addons.1.price': ['addons.1.price must be a finite non-negative number'],
    },
  });
  expect(captured()).toEqual(['hb.backend.addon_group.input_validation not_applied']);
  await expectRefused(() => putGroup({ addons: {} }), { errors: { addons: ['addons must be an array'] } });
  // Here a missing price is an error, whereas the group's own list took Soy without one as 0.
  await expectRefused(() => postAddon({ name: 'Rice' }), {
    errors: { price: ['price must be a finite non-negative number'] },
  });
});

it('never lets a group ask for more than it allows or offers', async () => {
  const tooFew = (count: number) => bounds(`Minimum selection cannot exceed the number of active add-ons (${count})`);
  const needed = bounds(
    "Cannot remove this addon — only 1 would remain active, below the group's minimum selection of 2. Lower the minimum selection first.",
  );
  await expectRefused(() => shop.owner.post('/api/addon-groups', { name: 'Empty', min_selection: 1 }), tooFew(0));
  await expectRefused(
    () => putGroup({ max_selection: 1 }),
    bounds('Minimum selection cannot exceed maximum selection'),
  );
  // A minimum of 3 is within the maximum of 3, but just two add-ons are active.
  await expectRefused(() => putGroup({ min_selection: 3 }), tooFew(2));
  await expectRefused(() => putGroup({ addons: [oat, { ...soy, is_active: 'no' }] }), tooFew(1));
  // A repeated id counts once, and Soy drops out by being absent from the list, which leaves one
  // active add-on.
  await expectRefused(() => putGroup({ addons: [oat, oat] }), tooFew(1));
  await expectRefused(() => putAddon(oat, { is_active: 'n' }), needed);
  await expectRefused(() => deleteAddon(oat), needed);

  // A third active add-on lets Oat go while two remain. Deleting Oat again takes nothing away, so
  // it succeeds even at the minimum.
  await postAddon({ name: 'Rice', price: null }).ok();
  expect(await deleteAddon(oat).ok()).toEqual({ message: 'Addon deleted' });
  await deleteAddon(oat).ok();
});

it('takes a sent list as the whole set of whole rows, and a single update as partial', async () => {
  // Null in a single update keeps the stored value, here the exemption and the threshold of 2.
  const { addon } = await putAddon(oat, { name: 'Oats', tax_behavior: null, low_stock_threshold: null }).ok();
  expect(addon).toEqual({ ...oat, name: 'Oats' });

  // Most fields that a listed row omits fall back to defaults: Oat loses its price of 0.5 and its
  // exemption, but its stock settings survive. The list position becomes the sort order, and the
  // unlisted Soy is switched off rather than removed. Rice and Oat still satisfy the minimum,
  // which null left at 2.
  const { addon_group } = await putGroup({
    min_selection: null,
    addons: [{ name: 'Rice' }, { id: oat.id, name: 'Oat' }],
  }).ok();
  expect(addon_group).toMatchObject({
    min_selection: 2,
    is_required: true,
    addons: [
      {
        id: oat.id,
        price: 0,
        tax_behavior: 'country_default',
        sort_order: 1,
        track_inventory: true,
        stock_quantity: 12,
        low_stock_threshold: 2,
      },
      { id: soy.id, is_active: false },
      { name: 'Rice', is_active: true, sort_order: 0 },
    ],
  });
  // The listing leaves out the inactive Soy and follows the sort order; the single group still
  // carries all three.
  expect((await shop.owner.get('/api/addon-groups').ok()).addon_groups[0].addons).toMatchObject([
    { name: 'Rice' },
    { name: 'Oat' },
  ]);
  expect((await shop.owner.get(groupPath()).ok()).addon_group.addons).toHaveLength(3);
});

it('books each change of a level, but no difference that the ledger cannot hold', async () => {
  // Going from 12 to 5 is one movement of -7. Repeating 5, moving by a billionth and sending null
  // book nothing.
  for (const stock_quantity of [5, 5, 5.000000001, null]) await putAddon(oat, { stock_quantity }).ok();
  await putGroup({
    addons: [
      { ...oat, stock_quantity: '' },
      { ...soy, stock_quantity: 1 },
    ],
  }).ok();
  await putAddon(oat, { stock_quantity: '' }).ok();
  // Each row starts with the change and the level it leads to. Soy began at 0 and has no opening
  // row. Oat is sent an empty string twice, yet its fall from 5 to 0 is booked once.
  expect(movements()).toEqual([
    [12, 12, 'opening_balance', 'Opening add-on stock'],
    [-7, 5, 'manual_adjustment', 'Manual add-on stock update'],
    [1, 1, 'manual_adjustment', 'Manual add-on stock update'],
    [-5, 0, 'manual_adjustment', 'Manual add-on stock update'],
  ]);
});

it('checks every tax behaviour, and then the categories against the active pack', async () => {
  await shop.owner.post('/api/tax-packs/manual-config', manualTaxForm({ Standard: 10 })).ok();
  const { default_category_id } = await shop.owner.get('/api/tax/categories').ok();
  const unknown = { ...oat, tax_category_id: 'x' };
  // The bad category is in the first row and the bad behaviour in the second, so this error shows
  // that behaviours are checked across the list before categories.
  await expectRefused(
    () => putGroup({ addons: [unknown, { ...soy, tax_behavior: '' }] }),
    'tax_behavior must be one of: country_default, inclusive, exclusive, exempt',
  );
  await expectRefused(() => putGroup({ addons: [unknown, soy] }), 'Unknown tax_category_id "x" for country US');
  const { addon } = await postAddon({ name: 'Rice', price: 1, tax_category_id: default_category_id }).ok();
  expect(addon.tax_category_id).toBe(default_category_id);
});

it('hides a deleted group and freezes its add-ons until it is brought back', async () => {
  expect(await shop.owner.delete(groupPath()).ok()).toEqual({ message: 'Addon group deleted' });
  const withInactive = '/api/addon-groups?include_inactive=true';
  expect((await shop.owner.get(withInactive).ok()).addon_groups).toMatchObject([{ is_active: false }]);
  // Asking for inactive groups has no effect for a cashier.
  expect((await (await shop.as('cashier')).get(withInactive).ok()).addon_groups).toEqual([]);

  await expectRefused(() => postAddon({ name: 'Rice', price: 1 }), 'Cannot add add-ons to an inactive group');
  await expectRefused(() => putAddon(oat, {}), 'Cannot update add-ons for an inactive group');
  await expectRefused(() => deleteAddon(oat), 'Cannot delete add-ons from an inactive group');
  await expectRefused(() => shop.owner.put(`/api/addon-groups/none/addons/${oat.id}`, {}), 'Addon not found', 404);
  // The group returns exactly as prepared, so neither the deletion nor the refused calls altered
  // its add-ons.
  expect(await putGroup({ is_active: true }).ok()).toEqual({ addon_group: milk });
});
