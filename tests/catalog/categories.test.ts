/*
 * Checks the category routes on a small tree, Top over Middle over Leaf, beside an inactive root
 * called Other. Creation, filtering, moving and deletion go through HTTP, and `outline` turns a
 * listing into short strings so that order and nesting are compared together. One test writes a
 * parent link straight into the database to obtain a cycle that the routes refuse to make. The
 * last test uses up the write budget.
 */
import { expect, it } from 'vitest';
import { updateRow } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { addAddonGroup, addCategory, addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { expectRefused, watchCaptures } from './stored.ts';

let top: Json;
let middle: Json;
let leaf: Json;
let other: Json;
const shop = useShop({
  async prepare({ owner }) {
    top = await addCategory(owner, { name: 'Top' });
    middle = await addCategory(owner, { name: 'Middle', parent_id: top.id });
    leaf = await addCategory(owner, { name: 'Leaf', parent_id: middle.id });
    other = await addCategory(owner, { name: 'Other', is_active: false, sort_order: -1 });
  },
});

const put = (category: Json, body: object) => shop.owner.put(`/api/categories/${category.id}`, body);
const remove = (category: Json, query = '') => shop.owner.delete(`/api/categories/${category.id}?${query}`);
const read = async (category: Json) => (await shop.owner.get(`/api/categories/${category.id}`).ok()).category;
const names = (records: Json[]) => records.map(({ name }) => name);
/**
 * Shows a row as its name followed by its direct children, such as `Top>Middle`; deeper levels
 * appear in rows of their own.
 */
const outline = async (query = '') =>
  (await shop.owner.get(`/api/categories?${query}`).ok()).categories.map((row: Json) =>
    [row.name, ...names(row.children)].join('>'),
  );

it('creates a category, and changes only what an update sends', async () => {
  const group = await addAddonGroup(shop.owner);
  const links = { addon_group_ids: [group.id] };
  const category = await addCategory(shop.owner, {
    name: ' Café & Bar! ',
    color: ' red ',
    icon: 7,
    is_active: 0,
    ...links,
  });
  // The é vanishes from the slug, and the spaces around the ampersand shrink with it to one
  // hyphen. The 0 sent for `is_active` has no effect on creation, unlike in the update below.
  expect(category).toMatchObject({
    name: 'Café & Bar!',
    slug: 'caf-bar',
    color: 'red',
    icon: '7',
    is_active: true,
    sort_order: 0,
    ...links,
  });

  // Deleting the group leaves the category's link in place, and sending that link again is
  // accepted while it is still held. Once cleared, the same id is refused.
  await shop.owner.delete(`/api/addon-groups/${group.id}`).ok();
  const changes = { color: null, sort_order: null };
  expect(await put(category, { ...changes, is_active: 0 }).ok()).toEqual({
    category: { ...category, ...changes, is_active: false },
  });
  expect((await put(category, { name: '茶', ...links }).ok()).category).toMatchObject({ slug: '', ...links });
  expect((await put(category, { addon_group_ids: [] }).ok()).category.addon_group_ids).toEqual([]);

  const captured = watchCaptures();
  await expectRefused(() => put(category, links), `Unknown or inactive addon_group_ids: ${group.id}`);
  await expectRefused(() => put(category, { name: null }), 'Name is required');
  expect(captured()).toEqual(
    ['addon_group_ids_invalid', 'name_required'].map(
      (code) => `hb.backend.category.save.validation not_applied ${code}`,
    ),
  );
});

it('filters the listed categories but not their children', async () => {
  await put(leaf, { is_active: false }).ok();
  expect(await outline()).toEqual(['Other', 'Leaf', 'Middle>Leaf', 'Top>Middle']);
  // `root` takes the word true but not 1, which is why Middle is listed here. Leaf is inactive and
  // still shows up as a child.
  expect(await outline('active=1&root=1')).toEqual(['Middle>Leaf', 'Top>Middle']);
  expect(await outline('root=true')).toEqual(['Other', 'Top>Middle']);
  expect(await outline(`parent_id=${top.id}`)).toEqual(['Middle>Leaf']);
});

it('keeps the tree free of cycles', async () => {
  await expectRefused(() => put(top, { parent_id: top.id }), 'Category cannot be its own parent');
  await expectRefused(() => put(top, { parent_id: leaf.id }), 'Category parent cannot create a cycle');
  await expectRefused(() => put(top, { parent_id: other.id }), 'Parent category not found or inactive');
  await expectRefused(() => put(top, { parent_id: 1 }), 'parent_id must be a string or null');

  // Top and Middle now point at each other, so a walk up from Leaf would not end. Updates that
  // leave the parent alone still work, and setting Top's parent to null opens the loop.
  updateRow('categories', top.id, { parent_id: middle.id });
  await expectRefused(() => put(other, { parent_id: leaf.id }), 'Category tree already contains a cycle');
  await put(top, { name: 'Still editable' }).ok();
  await put(top, { parent_id: null, is_active: false }).ok();
  // Leaf itself is active, and that suffices: the inactive Top further up does not matter.
  await put(other, { parent_id: leaf.id }).ok();
});

it('deletes a category only once its products and children are provided for', async () => {
  await addProduct(shop.owner, { category_id: middle.id, is_active: false });
  const error = 'Category has active product(s) or child categories. Choose an action.';
  const reassignTo = (id: string) => remove(middle, `action=reassign&reassign_to=${id}`);
  // The product counts although it is inactive.
  await expectRefused(() => remove(middle), { error, productCount: 1, childCount: 1 });
  // Leaf is empty and needs no action, yet an unknown one is still refused.
  await expectRefused(() => remove(leaf, 'action=archive'), 'Invalid action. Must be reassign or delete_all.');
  await expectRefused(() => reassignTo(''), 'reassign_to is required for reassign action');
  await expectRefused(() => reassignTo(middle.id), 'Cannot reassign a category to itself');
  await expectRefused(() => reassignTo('none'), 'Target category not found or deleted');
  await expectRefused(() => reassignTo(leaf.id), 'Cannot reassign a category to one of its descendants');

  // Other may receive the contents although it is inactive. Afterwards Top has no child left and
  // can go without an action.
  expect(await reassignTo(other.id).ok()).toEqual({ message: 'Category deleted' });
  expect(await read(other)).toMatchObject({ children: [{ id: leaf.id }], products: [{ is_active: false }] });
  await remove(top).ok();
  await expectRefused(() => remove(top), 'Category not found', 404);
});

it('deletes the products with their category, unless something outside it draws on one of them', async () => {
  const bottle = await addProduct(shop.owner, { category_id: middle.id });
  const link = { inventory_product_id: bottle.id };
  // This product draws on the bottle too, but goes together with it. The Glass sits in Leaf, a
  // child that the deletion does not take along, so its variant blocks the removal until it is
  // dropped.
  await addProduct(shop.owner, { category_id: middle.id, ...link });
  const glass = await addProduct(shop.owner, {
    name: 'Glass',
    category_id: leaf.id,
    variants: [{ name: 'Red', price: 1, ...link }],
  });
  await expectRefused(
    () => remove(middle, 'action=delete_all'),
    { error: expect.stringContaining('inventory target') },
    409,
  );

  await shop.owner.put(`/api/products/${glass.id}`, { variants: [] }).ok();
  await remove(middle, 'action=delete_all').ok();
  expect(names((await shop.owner.get('/api/products').ok()).products)).toEqual(['Glass']);
  // Leaf outlives its parent and becomes a root.
  expect(await outline('root=true')).toEqual(['Other', 'Leaf', 'Top']);
});

it('spends the write budget before it asks for the permission', async () => {
  const cashier = await shop.as('cashier');
  // These requests are refused for lack of permission and still spend the budget, which the owner
  // shares: the next write gets 429, while reading goes on.
  const replies = await Promise.all(Array.from({ length: 60 }, () => cashier.post('/api/categories', {})));
  expect(new Set(replies.map(({ status }) => status))).toEqual(new Set([403]));
  expect((await remove(leaf)).status).toBe(429);
  expect(await outline()).toHaveLength(4);
});
