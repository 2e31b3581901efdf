/** Finds and checks the catalogue of official packs among the feed's releases. Nothing is cached. */
import { assertOnlineAllowed } from '../../../platform/offline-mode.ts';
import { type Fields, fieldsOf, isList, isRecord, ownValue, parseJson } from '../../../rules/fields.ts';
import {
  APPLICATION_VERSION,
  compareVersions,
  isDateText,
  PACK_COUNTRY,
  PACK_VERSION,
} from '../../../rules/tax/versions.ts';
import { type FeedOptions, fetchText } from './fetch-text.ts';
import { RELEASE_DOWNLOAD_PATH_PREFIX, RELEASE_HOST, RELEASES_API_URL } from './release-feed.ts';

export interface CatalogEntry {
  id: string;
  publisher: string;
  country: string;
  jurisdiction: string;
  version: string;
  publishedAt: string;
  minMirelVersion: string;
  digest: string;
  downloadUrl: string;
  signatureUrl: string;
}

interface TaxPackCatalog {
  generatedAt: string;
  packs: CatalogEntry[];
}

export interface InstalledPack {
  packId: string;
  country: string;
  publisher: string;
  version: string;
}

/**
 * Together with the page size this bounds the search at 10 × 100 = 1000 releases.
 */
const MAX_RELEASE_PAGES = 10;
const RELEASES_PER_PAGE = 100;
const MAX_CATALOG_BYTES = 1_000_000;
const CATALOG = { feature: 'Tax pack catalog', maxBytes: MAX_CATALOG_BYTES } as const;
/**
 * The whole tag must match: "tax-pack-catalog-v1.2.3" does, while "v1.2.3" and
 * "tax-pack-catalog-v1.2" do not.
 */
const CATALOG_TAG = /^tax-pack-[a-z0-9][a-z0-9-]*-v\d+\.\d+\.\d+$/;

/** Ids under which packs were once installed, and the catalogue ids that carry them now. */
const LEGACY_TAX_PACK_ID_ALIASES = { 'official-in': 'official-india', 'official-th': 'official-thailand' };

/**
 * Patterns passed in must not have the g or y flag, because test() would then remember its
 * position between calls and give changing answers.
 */
export function isTextMatching(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/**
 * The address is parsed before it is compared, so the path is checked after "." and ".." segments
 * have been resolved. The host includes any non-default port, so such a port has to be part of the
 * expected host too.
 */
function isTrustedDownloadUrl(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const { protocol, host, username, password, pathname } = new URL(value);
  return (
    protocol === 'https:' &&
    host === RELEASE_HOST &&
    !username &&
    !password &&
    pathname.startsWith(RELEASE_DOWNLOAD_PATH_PREFIX)
  );
}

/**
 * Used on each entry of a catalogue and again just before a download, since callers hand entries
 * over on their own. The pattern /./s asks only for a string that is not empty, line breaks
 * included.
 */
export function isCatalogEntry(value: unknown): value is CatalogEntry {
  const entry = fieldsOf(value);
  return (
    isTextMatching(/^[a-z0-9][a-z0-9-]*$/, entry.id) &&
    isTextMatching(/./s, entry.publisher) &&
    isTextMatching(PACK_COUNTRY, entry.country) &&
    isTextMatching(/./s, entry.jurisdiction) &&
    isTextMatching(PACK_VERSION, entry.version) &&
    isDateText(entry.publishedAt) &&
    isTextMatching(APPLICATION_VERSION, entry.minMirelVersion) &&
    isTextMatching(/^[0-9a-f]{64}$/, entry.digest) &&
    isTrustedDownloadUrl(entry.downloadUrl) &&
    isTrustedDownloadUrl(entry.signatureUrl)
  );
}

/**
 * Accepts or rejects the catalogue as a whole: one invalid entry makes all the others unavailable
 * too.
 */
function parseTaxPackCatalog(value: unknown): TaxPackCatalog {
  if (!isRecord(value)) throw new Error('Tax pack catalog is not an object');
  const { schemaVersion, generatedAt, packs } = value;
  if (schemaVersion !== 1) throw new Error('Unsupported tax pack catalog schema');
  if (!isDateText(generatedAt)) throw new Error('Tax pack catalog generatedAt is invalid');
  if (!isList(packs) || !packs.every(isCatalogEntry)) throw new Error('Tax pack catalog contains an invalid entry');
  // Two entries that share id and version collapse into one key, which makes the set smaller than
  // the list. Uniqueness lets findCatalogEntry take the first match without ambiguity.
  if (new Set(packs.map(({ id, version }) => `${id}@${version}`)).size < packs.length) {
    throw new Error('Tax pack catalog contains duplicate pack versions');
  }
  return { generatedAt, packs };
}

/**
 * Fails on a response that is not a JSON list, so that an error object is not mistaken for an
 * empty page, which would end the search quietly.
 */
async function fetchReleases(page: number, options: FeedOptions): Promise<Fields[]> {
  const url = new URL(RELEASES_API_URL);
  url.searchParams.set('per_page', String(RELEASES_PER_PAGE));
  url.searchParams.set('page', String(page));
  const releases = parseJson(await fetchText(url, { ...CATALOG, accept: 'application/vnd.github+json' }, options));
  if (releases === undefined) throw new Error('GitHub Releases returned invalid JSON');
  if (!isList(releases)) throw new Error('GitHub Releases response is invalid');
  return releases.map(fieldsOf);
}

/**
 * Returns a list of one or none, so that flatMap filters and converts in one step. Drafts, other
 * tags and releases without a usable catalog.json are passed over without an error.
 */
function asCatalogRelease({ draft, tag_name, html_url, assets }: Fields) {
  if (draft || !isTextMatching(CATALOG_TAG, tag_name) || !isList(assets)) return [];
  const catalogUrl = assets
    .map(fieldsOf)
    .find(
      (asset) => asset.name === 'catalog.json' && typeof asset.browser_download_url === 'string',
    )?.browser_download_url;
  if (!isTrustedDownloadUrl(catalogUrl)) return [];
  return [{ releaseTag: tag_name, releaseUrl: typeof html_url === 'string' ? html_url : '', catalogUrl }];
}

/** The first release that carries a catalogue decides: if that one is faulty, older ones are not tried. */
export async function fetchRemoteTaxPackCatalog(
  options: FeedOptions = {},
): Promise<{ releaseTag: string; releaseUrl: string; catalog: TaxPackCatalog }> {
  // Asked before the loop, so offline mode is reported as such and not as a missing catalogue.
  assertOnlineAllowed(CATALOG.feature);
  for (let page = 1; RELEASES_API_URL && page <= MAX_RELEASE_PAGES; page++) {
    const releases = await fetchReleases(page, options);
    const [release] = releases.flatMap(asCatalogRelease);
    if (release) {
      const value = parseJson(await fetchText(release.catalogUrl, CATALOG, options));
      if (value === undefined) throw new Error('Tax pack catalog JSON is invalid');
      return { releaseTag: release.releaseTag, releaseUrl: release.releaseUrl, catalog: parseTaxPackCatalog(value) };
    }
    // A page that is not full is the last one: 40 releases of a possible 100 mean that page 2
    // would be empty.
    if (releases.length < RELEASES_PER_PAGE) break;
  }
  throw new Error('No published tax pack catalog is available');
}

/** Among equal versions, the one listed first. */
export function newestEntry(entries: CatalogEntry[]): CatalogEntry | undefined {
  // toSorted works on a copy, so the caller's list keeps its order. Swapping a and b puts the
  // highest version first, and an empty list gives undefined.
  return entries.toSorted((a, b) => compareVersions(b.version, a.version))[0];
}

/**
 * Reports at most one update per installed pack. With 1.2.0 installed and 1.2.0 and 1.3.0 in the
 * catalogue, it offers 1.3.0. An equal or older newest version, or a pack that the catalogue
 * lacks, yields nothing.
 */
export function computeTaxPackUpdates(installed: readonly InstalledPack[], catalog: TaxPackCatalog) {
  return installed.flatMap(({ packId: installedPackId, country, publisher, version }) => {
    // An id without an alias stands for itself. Both ids are returned because, for a renamed pack,
    // "official-in" is what the database holds and "official-india" is what the catalogue offers.
    const packId = ownValue(LEGACY_TAX_PACK_ID_ALIASES, installedPackId) ?? installedPackId;
    const entry = newestEntry(catalog.packs.filter(({ id }) => id === packId));
    if (!entry || compareVersions(entry.version, version) <= 0) return [];
    return [
      { packId, installedPackId, country, publisher, currentVersion: version, latestVersion: entry.version, entry },
    ];
  });
}
