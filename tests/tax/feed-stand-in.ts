/*
 * Serves releases, a catalogue and signed pack files from a loopback peer, and reroutes `fetch` so
 * that requests for the feed's host arrive there. The peer reads the shared state anew for each
 * request, so a test can publish or swap releases after the start. Publishing signs a pack, stores
 * its file and signature, and lists both in the catalogue.
 */
import { createHash, type KeyObject, sign } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { onTestFinished, vi } from 'vitest';
import type { TaxPack } from '../../src/rules/tax/pack.ts';
import { startHttpPeer } from '../support/loopback.ts';

const ORIGIN = 'https://feed.example.invalid';
const DOWNLOADS = `${ORIGIN}/maker/packs/releases/download/v1`;

export function release(changes: object = {}, catalogUrl = `${DOWNLOADS}/catalog.json`) {
  const assets = [{ name: 'catalog.json', browser_download_url: catalogUrl }];
  return { tag_name: 'tax-pack-sample-v1.0.0', html_url: `${ORIGIN}/release`, assets, ...changes };
}

/** A release feed on loopback, to which the feed's own host is routed for the length of the test. */
export async function startFeed(signingKey: KeyObject) {
  const state = {
    releases: [release()],
    entries: [] as Record<string, string>[],
    files: new Map<string, string | ((res: ServerResponse) => void)>(),
  };
  const peer = await startHttpPeer(({ url }, res) => {
    const page = Number(url.searchParams.get('page'));
    // Files are stored under the feed's own address, so the loopback origin is swapped back for
    // the lookup.
    const file = state.files.get(ORIGIN + url.pathname);
    // Pages count from 1 and hold 100 releases: page 2 gives indexes 100 to 199. A missing
    // parameter becomes 0 and falls through.
    if (page) return state.releases.slice((page - 1) * 100, page * 100);
    if (url.pathname.endsWith('/catalog.json')) {
      return { schemaVersion: 1, generatedAt: '2026-01-01T00:00:00Z', packs: state.entries };
    }
    // A function in place of a text writes the response itself, which lets a test stage a broken
    // or odd download.
    if (typeof file === 'function') file(res);
    else res.writeHead(file === undefined ? 404 : 200).end(file);
    return undefined;
  });
  // Taken before the spy is installed; otherwise the mock would call itself without end.
  const platformFetch = fetch;
  // Other addresses pass through unchanged.
  const routed = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((url, init) => platformFetch(String(url).replace(ORIGIN, peer.origin), init));
  onTestFinished(() => routed.mockRestore());

  /** Lists the pack in the catalogue; with templates, as a plugin artifact. */
  function publish(
    pack: TaxPack,
    { printTemplates, key = signingKey }: { printTemplates?: object[]; key?: KeyObject } = {},
  ) {
    const plugin = { artifactType: 'country-tax-pack-plugin', schemaVersion: 1, taxPack: pack, printTemplates };
    // Serialized once, since digest, signature and served file must cover the same bytes.
    const text = JSON.stringify(printTemplates ? plugin : pack, null, 2);
    const { id, publisher, country, jurisdiction, version, publishedAt, minMirelVersion } = pack;
    const downloadUrl = `${DOWNLOADS}/${id}-${version}.json`;
    const entry = {
      ...{ id, publisher, country, jurisdiction, version, publishedAt, minMirelVersion, downloadUrl },
      digest: createHash('sha256').update(text).digest('hex'),
      signatureUrl: `${downloadUrl}.sig`,
    };
    state.files.set(downloadUrl, text);
    state.files.set(entry.signatureUrl, `${sign(null, Buffer.from(text), key).toString('base64')}\n`);
    // Publishing the same id and version again replaces the entry instead of listing it twice.
    state.entries = [...state.entries.filter((listed) => listed.downloadUrl !== downloadUrl), entry];
    return entry;
  }
  return Object.assign(state, { publish, requests: peer.requests });
}
