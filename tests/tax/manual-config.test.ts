/*
 * Drives the tax pack routes of a running register and checks their effect mostly through the tax
 * on one product. That product, the soup, costs 10, so its tax is a tenth of the rate in percent.
 * Saving a manual configuration creates and activates a pack; overrides then send a product or a
 * charge to another category of it. Each test starts again from the prepared shop, so no saved
 * pack or override carries over.
 */
import { describe, expect, it } from 'vitest';
import { useShop } from '../support/shop.ts';
import { enableTax, manualTaxForm, TAXED } from '../support/tax.ts';
import { categoryOfProduct, storeProduct } from './catalog-rows.ts';

/**
 * Stored without a tax category, so the first save has to assign one.
 */
const shop = useShop({ prepare: async () => storeProduct('soup', 10) });

/**
 * Returned without `ok`, so that a test can either require success or inspect a refusal. The order
 * of the keys matters: the first label becomes the default category.
 */
const save = (rates: Record<string, number>) => shop.owner.post('/api/tax-packs/manual-config', manualTaxForm(rates));
const override = (body: object) => shop.owner.post('/api/tax-packs/overrides', body);
const soupAs = (category_id: string) => ({ entity_type: 'product', entity_id: 'soup', category_id });

async function taxOn(product_id: string): Promise<number> {
  return (await shop.owner.post('/api/tax/preview', { items: [{ product_id }] }).ok()).summary.tax_amount;
}

describe('a new shop', () => {
  it('runs under the generic pack, which passes every check and offers no categories', async () => {
    const { active_version, pack } = await shop.owner.get('/api/tax-packs/local-generic').ok();
    expect(pack.trust_status).toBe('Local');
    expect(active_version.validation.valid).toBe(true);
    // The number is pinned, so a check added to or dropped from the validation has to be matched
    // here.
    expect(active_version.validation.checks).toHaveLength(26);
    expect(await shop.owner.get('/api/tax/categories').ok()).toEqual({
      pack_id: 'local-generic',
      country: '*',
      categories: [],
      default_category_id: null,
      configuration_ready: false,
      unclassified_category_id: 'unclassified',
    });
  });

  it('has no catalogue while the build names no feed', async () => {
    expect(await shop.owner.get('/api/tax-packs/catalog')).toMatchObject({
      status: 502,
      body: { error: 'No published tax pack catalog is available' },
    });
  });

  it('lets a manager look but not change', async () => {
    const manager = await shop.as('manager');
    await manager.get('/api/tax-packs').ok();
    expect(await manager.post('/api/tax-packs/manual-config', manualTaxForm({ A: 1 }))).toMatchObject({
      status: 403,
      body: { permission: 'tax-packs.manage' },
    });
  });
});

describe('the manual configuration', () => {
  it('switches taxes on for the products that exist', async () => {
    expect(await enableTax(shop.owner)).toMatchObject({ pack_id: 'manual-us', remapped: [] });
    expect(await taxOn('soup')).toBe(1);
    expect((await shop.owner.get('/api/tax/categories').ok()).categories).toEqual([
      { id: 'standard', label: 'Standard', rate_percent: 10, rate_label: 'VAT 10%' },
      { id: 'unclassified', label: 'Unclassified', rate_percent: null, rate_label: null },
    ]);
    // A pack's own status and its use by the store are separate: the generic pack stays `active`
    // after the manual one has taken over.
    expect((await shop.owner.get('/api/tax-packs').ok()).packs).toMatchObject([
      { id: 'manual-us', active_for_store: true, versions: [{ status: 'active' }] },
      { id: 'local-generic', status: 'active', active_for_store: false },
    ]);
  });

  it('keeps products in reordered categories and moves what loses its category', async () => {
    // The soup has no category yet and gets the first one, at 5 %.
    await save({ Еда: 5, Вино: 20, Old: 1 }).ok();
    // The second label has no Latin letters, and its category goes by its position: `category_2`.
    storeProduct('wine', 10, { tax_category_id: 'category_2' });
    storeProduct('relic', 10, { tax_category_id: 'old' });
    await override({ entity_type: 'delivery', category_id: 'old' }).ok();

    // Only what pointed at `old` is moved: the relic and the delivery override. The other two
    // categories keep their ids although they have changed places.
    expect((await save({ Вино: 20, Еда: 5 }).ok()).remapped).toEqual([
      { entity: 'product', count: 1 },
      { entity: 'delivery_override', count: 1 },
    ]);
    // The soup stays at 5 % and the wine at 20 %. The relic falls to the new first category, so 20
    // % of 10 gives 2.
    expect([await taxOn('soup'), await taxOn('wine'), await taxOn('relic')]).toEqual([0.5, 2, 2]);
    // Newest entry first; all three come from the second save. Its two rates make two rules, and
    // `unclassified` is the third category.
    expect((await shop.owner.get('/api/tax-packs/audit?limit=3').ok()).audit).toMatchObject([
      { action: 'save_manual_config', actor_name: 'Olive Owner', details: { categoryCount: 3, ruleCount: 2 } },
      { action: 'remap_categories' },
      { action: 'activate_pack' },
    ]);
  });

  it('writes nothing when the pack fails its checks', async () => {
    expect(await save({ '../x': 5 })).toMatchObject({
      status: 400,
      body: { error: 'Manual tax configuration failed validation', validation: { valid: false } },
    });
    // The answer alone would not show whether a pack was stored or the soup was already mapped, so
    // both are looked up.
    expect((await shop.owner.get('/api/tax-packs/manual-us')).status).toBe(404);
    expect(categoryOfProduct('soup')).toBeNull();
  });

  it('rolls back to the previous save, taking the overrides along', async () => {
    const rollBack = () => shop.owner.post('/api/tax-packs/manual-us/rollback');
    await save({ Food: 5, Wine: 10 }).ok();
    // After a single save there is nothing to go back to.
    expect((await rollBack()).body.error).toBe('No previous installed version is available for rollback');
    // Made under the first version, so the two saves that follow must carry it forward for the
    // soup to be taxed as wine.
    await override(soupAs('wine')).ok();
    await save({ Food: 5, Wine: 20 }).ok();
    await save({ Food: 5, Wine: 30 }).ok();
    // 30 % of 10. Had the override been lost, the soup would be taxed as food, at 0.5.
    expect(await taxOn('soup')).toBe(3);
    await rollBack().ok();
    // The version before taxed wine at 20 %, and the override still applies there.
    expect(await taxOn('soup')).toBe(2);
  });

  it('can be tried on one amount', async () => {
    await enableTax(shop.owner, { inclusive: true });
    // The body is spread over a valid request, so each case below spoils a single field.
    const attempt = (body: object) =>
      shop.owner.post('/api/tax-packs/test-calculation', { category_id: TAXED, amount: 110, ...body });
    const { calculation } = await attempt({}).ok();
    // With the tax inside the price, 110 at 10 % splits into 100 and 10, and the amount to pay
    // stays 110.
    expect(calculation).toMatchObject({ taxAmount: '10.00', taxableBase: '100.00', payableTotal: '110' });
    // The first amount is well-formed but has an enormous exponent. For `abc` any message will do.
    for (const [body, error] of [
      [{ amount: '1e900000000' }, 'amount must be a non-negative decimal'],
      [{ amount: 'abc' }, expect.any(String)],
      [{ tax_behavior: 'x' }, 'tax_behavior must be one of: country_default, inclusive, exclusive, exempt'],
      [{ category_id: 'x' }, 'Unknown category for the active pack'],
    ]) {
      expect(await attempt(body)).toMatchObject({ status: 400, body: { error } });
    }
  });
});

describe('merchant overrides', () => {
  it('change the rate of a product until they are removed', async () => {
    await save({ Food: 5, Wine: 20, Fuel: 30 }).ok();
    const made = await override(soupAs('wine'));
    const path = `/api/tax-packs/overrides/${made.body.override.id}`;
    // The array is evaluated in order, after the override exists: wine's 20 % of 10 gives 2.
    expect([made.status, await taxOn('soup')]).toEqual([201, 2]);

    await shop.owner.put(path, { category_id: 'fuel' }).ok();
    expect(await taxOn('soup')).toBe(3);
    // A product override cannot be turned into one without a target.
    expect((await shop.owner.put(path, { entity_id: null })).status).toBe(400);
    // The product itself still says `food`: an override lies on top of the stored category and
    // does not rewrite it.
    expect(await shop.owner.get('/api/tax-packs/manual-us').ok()).toMatchObject({
      pack: { trust_status: 'Customized' },
      overrides: [{ entity_name: 'soup', created_by_name: 'Olive Owner', value: { categoryId: 'fuel' } }],
      targets: { products: [{ id: 'soup', tax_category_id: 'food' }] },
    });

    await shop.owner.delete(path).ok();
    // The soup is back at food's 5 %, and deleting the same override a second time finds nothing.
    expect([await taxOn('soup'), (await shop.owner.delete(path)).status]).toEqual([0.5, 404]);
  });

  it('refuse a bad or taken target', async () => {
    // The delivery override made here is what the last case collides with.
    await enableTax(shop.owner, { charges: ['delivery'] });
    const cases: [object, number, string][] = [
      [
        { entity_type: 'table' },
        400,
        'entity_type must be one of: product, addon, packaging, delivery, service_charge',
      ],
      [{ category_id: '' }, 400, 'category_id is required'],
      [{ category_id: 'x' }, 400, 'Unknown category "x" for the active pack version'],
      [{ entity_id: '' }, 400, 'entity_id is required for product overrides'],
      [{ entity_type: 'delivery' }, 400, 'entity_id must be empty for delivery overrides'],
      [{ entity_id: 'x' }, 404, 'Product not found'],
      [{ entity_type: 'addon' }, 404, 'Add-on not found'],
      [{ entity_type: 'delivery', entity_id: null }, 409, 'An override already exists for this target'],
    ];
    for (const [body, status, error] of cases) {
      // Each case changes a request that names the soup. With only `entity_type` changed, `soup`
      // stays as the `entity_id`: delivery refuses to have one, and no add-on has that id.
      expect(await override({ ...soupAs(TAXED), ...body })).toMatchObject({ status, body: { error } });
    }
  });
});
