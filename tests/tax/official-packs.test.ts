/*
 * Drives the tax pack endpoints of a test shop against a release feed that the test controls, from
 * ensuring a country's pack to installing, activating, reinstalling and rolling back its versions.
 * A test opens a feed, publishes signed sample packs and then calls the API, reading the outcome
 * from the replies, from a quote for one soup or straight from the database. Publishing has to
 * come before the request that is to find the pack. Installing only stores a version; activating
 * it is what changes the tax. The table in the second suite spoils the feed in one way per case
 * and expects the matching refusal.
 */
import { generateKeyPairSync } from 'node:crypto';
import { describe, expect, it, vi } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { log } from '../../src/platform/log.ts';
import { computeTaxPackUpdates } from '../../src/shop/tax/feed/catalog.ts';
import { validateTaxRegistrationNumber } from '../../src/shop/tax/registration.ts';
import { checkTaxPackUpdatesOnStartup } from '../../src/shop/tax/updates.ts';
import { useShop } from '../support/shop.ts';
import { manualTaxForm } from '../support/tax.ts';
import { percentRule, samplePack } from '../support/tax-packs.ts';
import { categoryOfProduct, storeProduct } from './catalog-rows.ts';
import { release, startFeed } from './feed-stand-in.ts';

/**
 * Vitest lifts vi.mock above the imports, so its factory cannot use an ordinary constant or the
 * static crypto import. The pair is therefore made in vi.hoisted, which has to import the module
 * for itself.
 */
const keys = await vi.hoisted(async () => (await import('node:crypto')).generateKeyPairSync('ed25519'));

// The shop verifies signatures with this public key while openFeed signs with the private half. If
// the two came from different pairs, a properly published pack would fail its signature check as
// well.
vi.mock('../../src/shop/tax/feed/release-feed.ts', () => ({
  RELEASES_API_URL: 'https://feed.example.invalid/repos/maker/packs/releases',
  RELEASE_HOST: 'feed.example.invalid',
  RELEASE_DOWNLOAD_PATH_PREFIX: '/maker/packs/releases/download/',
  TRUSTED_TAX_PACK_SIGNING_PUBLIC_KEY: keys.publicKey.export({ type: 'spki', format: 'pem' }),
  LEGACY_TRUSTED_PACK_DIGESTS: {},
}));

/**
 * The soup is stored before any official pack is in force, so the first test can see an existing
 * product receive its category when the country is ensured.
 */
const shop = useShop({ prepare: async () => storeProduct('soup', 10) });

type Feed = Awaited<ReturnType<typeof startFeed>>;

const openFeed = () => startFeed(keys.privateKey);
/**
 * Hands back the pending request, so a caller can chain ok() for the body of a success or await
 * the reply itself to look at the status and body of a refusal.
 */
const get = (path: string) => shop.owner.get(`/api/tax-packs${path}`);
const post = (path: string, body?: object) => shop.owner.post(`/api/tax-packs${path}`, body);
const install = (version = '1.0.0') => post('/catalog/install', { pack_id: 'official-sample', version });
const versionPath = (version: string) => `/official-sample/versions/official-sample@${version}`;
const quote = async () => (await shop.owner.post('/api/tax/preview', { items: [{ product_id: 'soup' }] }).ok()).summary;
/**
 * Reads all rows rather than one, so that a second pack left active for the same country would
 * show up.
 */
const activePacks = () => sqlValue("SELECT id FROM country_packs WHERE country = 'US' AND status = 'active'").all();
const templates = () => sql('SELECT template_id, status, paper_widths_json FROM installed_print_templates').all();
/**
 * 1.10.0 is newer than 1.9.0 only if the parts are compared as numbers; as text it would sort
 * first. At 12.3 percent, a soup at 10.00 bears 1.23.
 */
const dearer = { version: '1.10.0', publishedAt: '2026-02-01', rules: [percentRule('VAT', '12.3')] };

/**
 * The default widths repeat 48 and are out of order, yet the stored list is cols-32, cols-48. A
 * width of 42 has no profile in the payload, which is how a later case gets an invalid template.
 */
const template = (paperColumns = [48, 32, 48]) => ({
  id: 'sample.bill',
  displayName: 'Sample bill',
  country: 'US',
  jurisdiction: '*',
  paperColumns,
  renderer: { id: 'lines', version: 1 },
  payload: { format: 'escpos-line-template-v1', widthProfiles: [{ columns: 32 }, { columns: 48 }] },
});

describe('official packs', () => {
  it('are ensured, updated, reinstalled and rolled back', async () => {
    const feed = await openFeed();
    const registrationNumberFormat = { pattern: '^us\\d+$', description: 'US and digits' };
    feed.publish(samplePack({ version: '1.9.0', registrationNumberFormat }), { printTemplates: [template()] });
    // The country is sent in lower case and comes back as US, so the code is normalised before the
    // pack is looked up.
    expect(await post('/ensure-country', { country: 'us' }).ok()).toEqual({
      enabled: true,
      country: 'US',
      pack_id: 'official-sample',
      version: '1.9.0',
      tax_id_format: registrationNumberFormat,
    });
    expect([categoryOfProduct('soup'), (await quote()).total]).toEqual(['standard', 11]);
    expect(templates()).toEqual([
      { template_id: 'sample.bill', status: 'active', paper_widths_json: '["cols-32","cols-48"]' },
    ]);
    // Spaces around a number are ignored, the lower-case pattern matches capitals too, and an
    // empty number is allowed. The last one fits the pattern but is 25 characters long, so its
    // length is what gets it refused.
    const numbers = [' US12 ', '', 'DE12', `US${'1'.repeat(23)}`];
    expect(numbers.map((number) => validateTaxRegistrationNumber('US', number).valid)).toEqual([
      true,
      true,
      false,
      false,
    ]);

    feed.publish(samplePack({ ...dearer, payableRounding: { increment: '0.05', method: 'half_up' } }));
    expect((await get('/catalog').ok()).available).toMatchObject([{ version: '1.10.0' }]);
    expect((await get('/updates').ok()).updates).toMatchObject([{ currentVersion: '1.9.0', latestVersion: '1.10.0' }]);
    const logged = vi.spyOn(log, 'info');
    await checkTaxPackUpdatesOnStartup();
    expect(logged).toHaveBeenCalledWith('[Tax Packs] 1 plugin update(s) available: official-sample 1.9.0 -> 1.10.0');
    // The elements run in order: the first request stores the version and the second meets it
    // already there. The quote below stays at 11 because 1.9.0 is still the active version.
    expect([(await install('1.10.0')).status, (await install('1.10.0')).status]).toEqual([201, 409]);
    expect((await quote()).total).toBe(11);

    expect((await post(`${versionPath('1.10.0')}/activate`).ok()).changed).toBe(true);
    expect((await post(`${versionPath('1.10.0')}/activate`).ok()).changed).toBe(false);
    // 10.00 and 1.23 of tax make 11.23, which the 0.05 increment takes to 11.25, hence a round-off
    // of 0.02.
    expect(await quote()).toMatchObject({ tax_amount: 1.23, round_off: 0.02, total: 11.25 });
    // 1.10.0 was published without templates, so the one from 1.9.0 stays on record but is no
    // longer active.
    expect(templates()).toMatchObject([{ status: 'installed' }]);

    expect((await post('/official-sample/rollback').ok()).active_version_id).toBe('official-sample@1.9.0');
    // With the rows gone, the template can only come back through the reinstall, and it comes back
    // active because 1.9.0 is the active version again.
    sql('DELETE FROM installed_print_templates').run();
    expect((await post(`${versionPath('1.9.0')}/reinstall`).ok()).reinstalled.templateCount).toBe(1);
    expect([(await quote()).total, templates()]).toMatchObject([11, [{ status: 'active' }]]);
  });

  it('ask once for the disclaimer of a community pack', async () => {
    const feed = await openFeed();
    feed.publish(samplePack({ sourceType: 'community' }));
    expect(await post('/ensure-country').ok()).toMatchObject({ enabled: false, requires_disclaimer: true });
    // The text 'true' does not count as consent; only the boolean does. The version can be
    // addressed here because the refused ensure call has already stored it without activating it.
    const asked = await post(`${versionPath('1.0.0')}/activate`, { acknowledge_community_disclaimer: 'true' }).ok();
    expect([asked, activePacks()]).toMatchObject([{ changed: false, source_type: 'community' }, []]);
    expect((await post('/ensure-country', { acknowledge_community_disclaimer: true }).ok()).enabled).toBe(true);

    feed.publish(samplePack({ ...dearer, sourceType: 'community' }));
    await install('1.10.0').ok();
    // No acknowledgement is sent this time: the one given for 1.0.0 also covers a later version of
    // the pack.
    expect((await post(`${versionPath('1.10.0')}/activate`).ok()).changed).toBe(true);
  });

  it('give way to a manual configuration only when told to, and leave one pack active after a rollback', async () => {
    const feed = await openFeed();
    feed.publish(samplePack());
    feed.publish(samplePack(dearer));
    expect((await post('/ensure-country').ok()).version).toBe('1.10.0');
    await install().ok();
    const form = manualTaxForm({ Standard: 5 });
    expect(await post('/manual-config', form)).toMatchObject({ status: 409, body: { can_override: true } });
    await post('/manual-config', { ...form, override: true }).ok();
    expect(activePacks()).toEqual(['manual-us']);
    await post('/official-sample/rollback').ok();
    expect(activePacks()).toEqual(['official-sample']);
  });

  it('never come into force once their stored text has been changed', async () => {
    const feed = await openFeed();
    feed.publish(samplePack());
    feed.publish(samplePack(dearer));
    await install().ok();
    // Turns the stored rate of 10 into 1. The result is still well-formed JSON, so the refusals
    // below cannot come from a parse error.
    sql(`UPDATE country_pack_versions SET pack_json = replace(pack_json, '"10"', '"1"')`).run();
    expect((await post('/ensure-country')).body.error).toBe('Tax pack failed activation validation');
    expect((await post(`${versionPath('1.0.0')}/activate`)).body.error).toBe(
      'Pack version failed activation validation',
    );
    // This version is stored after the update above and so keeps its text intact. It activates
    // normally, and the rollback is then refused because of the altered 1.0.0.
    await install('1.10.0').ok();
    await post(`${versionPath('1.10.0')}/activate`).ok();
    expect((await post('/official-sample/rollback')).body.error).toBe('Rollback target failed activation validation');
  });

  it('are not made up for a country that the catalogue lacks', async () => {
    (await openFeed()).publish(samplePack());
    expect(await post('/ensure-country', { country: 'DE' })).toMatchObject({
      status: 404,
      body: { error: 'Tax support for DE is not available yet', plugin_available: false },
    });
    expect((await post('/ensure-country', { country: 'DEU' })).body.error).toBe('Invalid country');
  });
});

describe('the release feed', () => {
  // Publishes a sound pack first and then swaps what its download address returns, so the
  // catalogue entry still describes the original. The replacement is a text or a function that
  // writes the response itself.
  const serve = (feed: Feed, file: Parameters<Feed['files']['set']>[1]) =>
    feed.files.set(feed.publish(samplePack()).downloadUrl, file);

  // Changing the entry that publish returns also changes what the catalogue serves. The last two
  // cases never end their response: the size limit has to act on the bytes received so far, and
  // offline mode, switched on once the first byte is written, has to stop a download already under
  // way.
  it.each<[string, (feed: Feed) => unknown]>([
    ['Tax pack digest does not match the catalog', (feed) => serve(feed, JSON.stringify(samplePack()))],
    [
      'Tax pack signature verification failed',
      (feed) => feed.publish(samplePack(), { key: generateKeyPairSync('ed25519').privateKey }),
    ],
    [
      'Tax pack catalog contains an invalid entry',
      (feed) =>
        Object.assign(feed.publish(samplePack()), {
          downloadUrl: 'https://other.invalid/maker/packs/releases/download/a',
        }),
    ],
    [
      'Tax pack identity does not match the signed catalog entry',
      (feed) => Object.assign(feed.publish(samplePack()), { country: 'CA' }),
    ],
    [
      'Local tax packs cannot be installed from the public catalog',
      (feed) => feed.publish(samplePack({ publisher: 'local' })),
    ],
    [
      'Tax pack plugin artifact contains an invalid print template',
      (feed) => feed.publish(samplePack(), { printTemplates: [template([42])] }),
    ],
    ['Downloaded pack failed installation validation', (feed) => feed.publish(samplePack({ currency: 'usd' }))],
    ['Download failed with HTTP 404', (feed) => feed.files.delete(feed.publish(samplePack()).signatureUrl)],
    ['Downloaded artifact exceeds the size limit', (feed) => serve(feed, (res) => res.write(Buffer.alloc(2_000_001)))],
    [
      'Tax pack download is unavailable while Offline mode is on',
      (feed) =>
        serve(feed, (res) =>
          res.write('{', () => shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok()),
        ),
    ],
  ])('writes nothing and says: %s', async (error, arrange) => {
    arrange(await openFeed());
    // Only the pack that arrives intact but fails its own validation is answered with 400; the
    // other cases are failures of the feed and give 502.
    const status = error.endsWith('validation') ? 400 : 502;
    expect(await install()).toMatchObject({ status, body: { error } });
    // The shop's own local-generic pack is the only one left, so a refused download leaves no
    // partial version behind.
    expect(sqlValue('SELECT pack_id FROM country_pack_versions').all()).toEqual(['local-generic']);
  });

  it('is searched past drafts and untrusted releases, for ten pages at most', async () => {
    const feed = await openFeed();
    // In turn: a draft, a tag with a two-part version, an address with a user name in it, and one
    // that starts with the right prefix but climbs out of it through the dots.
    const unusable = [
      release({ draft: true }),
      release({ tag_name: 'tax-pack-sample-v1.0' }),
      release({}, 'https://user@feed.example.invalid/maker/packs/releases/download/v1/catalog.json'),
      release({}, 'https://feed.example.invalid/maker/packs/releases/download/../catalog.json'),
    ];
    // 25 copies of the four releases fill a page of 100. One such page puts the good release on
    // page two, where it is found although it is a prerelease; ten pages put it on the eleventh,
    // which is not read.
    const pages = (count: number) => Array.from({ length: count * 25 }, () => unusable).flat();
    feed.releases = [...pages(1), release({ tag_name: 'tax-pack-late-v2.0.0', prerelease: true })];
    expect((await get('/catalog').ok()).release_tag).toBe('tax-pack-late-v2.0.0');
    expect(feed.requests[0]?.headers['user-agent']).toBe('Harbrin-Tax-Pack-Manager');
    feed.releases = [...pages(10), release()];
    expect((await get('/catalog')).body.error).toBe('No published tax pack catalog is available');
  });

  it('knows a pack that was installed under its old id', async () => {
    const entry = (await openFeed()).publish(samplePack({ id: 'official-india', version: '1.1.0' }));
    // The ids differ, so the match has to link the old one to the new. The result names both,
    // which tells a caller which installed pack the update replaces.
    const installed = { packId: 'official-in', country: 'IN', publisher: 'p', version: '1.0.0' };
    expect(computeTaxPackUpdates([installed], { generatedAt: '', packs: [entry] })).toMatchObject([
      { packId: 'official-india', installedPackId: 'official-in' },
    ]);
  });
});
