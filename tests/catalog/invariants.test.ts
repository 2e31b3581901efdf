import fc from 'fast-check';
import { expect, it } from 'vitest';
import { forgetRequestCounts } from '../../src/api/http/request-limit.ts';
import { sqlValue } from '../../src/db/sql.ts';
import type { Call } from '../support/client.ts';
import { addCustomer } from '../support/customers.ts';
import { createMenu } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';
import { expectSoundLedger } from '../support/stock.ts';
import { storedCatalog } from './stored.ts';

const shop = useShop();

const LIVE = `WITH live AS (SELECT * FROM products WHERE deleted_at IS NULL),
  sold AS (
    SELECT barcode, inventory_product_id FROM live UNION ALL
    SELECT barcode, inventory_product_id FROM product_variants WHERE is_active = 1 AND product_id IN (SELECT id FROM live))`;

/** Each query finds the rows that break a rule. */
const FAULTS = {
  sharedCode: `${LIVE} SELECT barcode FROM (SELECT barcode FROM sold UNION ALL SELECT loyalty_code FROM customers)
    WHERE barcode IS NOT NULL GROUP BY barcode HAVING COUNT(*) > 1`,
  badLink: `${LIVE} SELECT inventory_product_id FROM sold
    WHERE inventory_product_id NOT IN (SELECT id FROM live WHERE inventory_product_id IS NULL)
      AND inventory_product_id IS NOT NULL`,
  cycle: `WITH RECURSIVE above (id, ancestor) AS (
      SELECT id, parent_id FROM categories
      UNION SELECT above.id, c.parent_id FROM above JOIN categories c ON c.id = above.ancestor)
    SELECT id FROM above WHERE id = ancestor`,
};

it('keeps codes, links, the tree and the ledger sound through any mix of writes', async () => {
  const { owner } = shop;
  const menu = await createMenu(owner);
  const codes = [null, 'A', 'B', 'C', 'D', (await addCustomer(owner)).loyalty_code];

  const dice = fc.sample(fc.noBias(fc.nat(9999)), { seed: 6, numRuns: 10_000 });
  const roll = () => dice.pop() ?? 0;
  const oneOf = <T>(choices: readonly T[]) => choices[roll() % choices.length];
  const live = (table: string) =>
    oneOf(sqlValue<string>(`SELECT id FROM ${table} WHERE deleted_at IS NULL ORDER BY rowid`).all());
  const level = () => roll() / 700;
  const item = () => ({
    name: 'Item',
    price: 1,
    barcode: oneOf([...codes, undefined, undefined, undefined, undefined]),
    inventory_product_id: oneOf([undefined, null, live('products')]),
    stock_quantity: level(),
  });
  const product = (variantIds: string[] = []) => ({
    ...item(),
    category_id: live('categories'),
    variants: oneOf([undefined, [], [{ ...item(), id: oneOf(variantIds), is_active: roll() % 4 > 0 }, item()]]),
  });

  const writes: Record<string, () => Call> = {
    create: () => owner.post('/api/products', product()),
    update() {
      const id = live('products') ?? '';
      const variantIds = sqlValue<string>('SELECT id FROM product_variants WHERE product_id = ? ORDER BY rowid').all(
        id,
      );
      return owner.put(`/api/products/${id}`, product(variantIds));
    },
    remove: () => owner.delete(`/api/products/${oneOf([live('products'), 'gone', 'gone'])}`),
    stock: () =>
      owner.post(`/api/products/${live('products')}/stock`, { action: oneOf(['set', 'decrease']), quantity: level() }),
    addon: () => owner.put(`/api/addon-groups/${menu.extras.id}/addons/${menu.shot.id}`, { stock_quantity: level() }),
    file: () =>
      owner.post('/api/menu-csv/import/addons', {
        csv: `group_name,addon_name,price,stock_quantity\nExtras,${oneOf(['Extra shot', 'Ice'])},1,${level()}`,
      }),
    branch: () => owner.post('/api/categories', { name: 'Branch', parent_id: live('categories') }),
    graft: () => owner.put(`/api/categories/${live('categories')}`, { parent_id: live('categories') }),
    prune() {
      const action = oneOf(['delete_all', 'reassign', '']);
      return owner.delete(`/api/categories/${live('categories')}?action=${action}&reassign_to=${live('categories')}`);
    },
  };

  const succeeded = new Set<string>();
  for (const [name, write] of fc.sample(fc.constantFrom(...Object.entries(writes)), { seed: 6, numRuns: 400 })) {
    forgetRequestCounts();
    const before = storedCatalog();
    const { status } = await write();
    expect(status, name).toBeLessThan(500);
    if (status < 300) succeeded.add(name);
    else expect(storedCatalog(), name).toEqual(before);
    for (const [fault, query] of Object.entries(FAULTS)) expect(sqlValue(query).all(), `${name}: ${fault}`).toEqual([]);
  }
  expect([...succeeded].sort()).toEqual(Object.keys(writes).sort());
  expectSoundLedger('inventory_movements');
}, 120_000);
