/** Compares the catalogue with what is installed. Nothing is ever installed without a request. */
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { errorMessage } from '../../rules/errors.ts';
import { bundledPackVersionId } from '../../rules/tax/generic-pack.ts';
import { computeTaxPackUpdates, fetchRemoteTaxPackCatalog, type InstalledPack } from './feed/catalog.ts';
import type { FeedOptions } from './feed/fetch-text.ts';

export async function listAvailablePacks(options: FeedOptions) {
  const { releaseTag, releaseUrl, catalog } = await fetchRemoteTaxPackCatalog(options);
  const listStored = () => sqlValue<string>('SELECT id FROM country_pack_versions').all();
  const stored = new Set(await withDatabaseRequest(listStored, options.signal));
  return {
    release_tag: releaseTag,
    release_url: releaseUrl,
    generated_at: catalog.generatedAt,
    available: catalog.packs.filter((entry) => !stored.has(bundledPackVersionId(entry))),
  };
}

export async function listPackUpdates(options: FeedOptions) {
  const { releaseTag, catalog } = await fetchRemoteTaxPackCatalog(options);
  const active = await withDatabaseRequest(listActivePacks, options.signal);
  return { checked_at: now(), release_tag: releaseTag, updates: computeTaxPackUpdates(active, catalog) };
}

function listActivePacks(): InstalledPack[] {
  return sql<InstalledPack>(
    `SELECT p.id AS packId, p.country, p.publisher, v.version
     FROM country_packs p JOIN country_pack_versions v ON v.id = p.active_version_id WHERE p.status = 'active'`,
  ).all();
}

/** The check that follows start-up. It only logs, and never fails. */
export async function checkTaxPackUpdatesOnStartup(): Promise<void> {
  if (isOfflineMode()) return;
  try {
    const { updates } = await listPackUpdates({});
    const listed = updates.map((update) => `${update.packId} ${update.currentVersion} -> ${update.latestVersion}`);
    log.info(
      updates.length > 0
        ? `[Tax Packs] ${updates.length} plugin update(s) available: ${listed.join(', ')}`
        : '[Tax Packs] Plugin update check: all installed tax packs are up to date',
    );
  } catch (error) {
    log.warn('[Tax Packs] Startup plugin update check skipped (offline or catalog unavailable):', errorMessage(error));
  }
}
