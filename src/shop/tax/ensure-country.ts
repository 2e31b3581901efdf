/** Turns taxes on with the pack of one country, which the register picks and, if need be, downloads itself. */
import { withTxn } from '../../db/connection.ts';
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import type { CountryPackVersionRow } from '../../db/rows/tax.ts';
import { upsertSettings } from '../../db/settings/settings-store.ts';
import { sql } from '../../db/sql.ts';
import { toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { type ActivationOptions, activateInstalledPack, DisclaimerRequiredError } from './activation.ts';
import { definitionOf } from './active-pack.ts';
import { categoriseUncategorised } from './catalog-defaults.ts';
import { downloadAndVerifyTaxPack } from './feed/artifact.ts';
import { fetchRemoteTaxPackCatalog, newestEntry } from './feed/catalog.ts';
import { type InstallOptions, installDownload } from './installation.ts';
import { findPack, findVersion } from './pack-store.ts';
import { resolveTaxIdFormat } from './registration.ts';

/** The version last made active of the country's preferred pack; for a pack never activated, its newest. */
function installedVersionFor(country: string): CountryPackVersionRow | undefined {
  // The inner query picks one pack: an active one sorts before those merely installed, then the
  // latest updated wins. The outer condition takes that pack's active version if it has one.
  // Otherwise it takes the newest version by publication date, with the id breaking ties. No row
  // comes back when the country has no such pack.
  return sql<CountryPackVersionRow>(
    `SELECT v.* FROM country_pack_versions v
     JOIN (SELECT id, active_version_id FROM country_packs WHERE country = ? AND status IN ('active', 'installed')
           ORDER BY status = 'active' DESC, updated_at DESC LIMIT 1) p ON p.id = v.pack_id
     WHERE v.id = p.active_version_id OR (p.active_version_id IS NULL AND v.status IN ('installed', 'active'))
     ORDER BY v.published_at DESC, v.id DESC LIMIT 1`,
  ).get(country);
}

/**
 * Looks only at entries whose country matches exactly, so the caller passes an upper-case code. An
 * empty selection has no newest entry, and that is what leads to the 404.
 */
async function downloadPackFor(country: string, options: InstallOptions) {
  const { catalog } = await fetchRemoteTaxPackCatalog(options);
  const entry =
    newestEntry(catalog.packs.filter((candidate) => candidate.country === country)) ??
    refuse(404, `Tax support for ${country} is not available yet`, { plugin_available: false, country });
  return downloadAndVerifyTaxPack(entry, options);
}

export async function ensureCountryPack(requestedCountry: unknown, options: InstallOptions & ActivationOptions) {
  // An empty or absent request falls back to the stored country, and "in" becomes "IN" before the
  // check for exactly two letters.
  const country = toText(requestedCountry || getStoredCountry()).toUpperCase();
  if (!/^[A-Z]{2}$/.test(country)) throw new Refusal(400, 'Invalid country');
  const installed = installedVersionFor(country);
  // A pack already in the database needs no catalogue and no download, so this path makes no feed
  // request.
  if (installed) return turnTaxesOn(country, installed, options);

  // Bound before the first await, because the download takes time and the later write belongs to
  // the database that the lookup above has read.
  const inSameDatabase = bindToDatabase(options.signal);
  const download = await downloadPackFor(country, options);
  return inSameDatabase(() => {
    const { packId, versionId } = installDownload(download, options);
    return turnTaxesOn(country, findVersion(packId, versionId), options);
  });
}

/**
 * Both paths end here. The catch surrounds the transaction, so a missing disclaimer ends it before
 * becoming an answer with enabled false. A pack that was just downloaded stays installed, since
 * installDownload has finished its own transaction by then.
 */
function turnTaxesOn(country: string, version: CountryPackVersionRow | undefined, options: ActivationOptions) {
  const pack = version && findPack(version.pack_id);
  if (!version || !pack) throw new Error('Installed tax pack could not be loaded');
  try {
    // The setting is written last and in the same transaction, so taxes are not switched on if
    // activation or categorising fails.
    withTxn(() => {
      activateInstalledPack(pack, version, options);
      categoriseUncategorised(definitionOf(version));
      upsertSettings({ taxes_enabled: 'true' });
    });
  } catch (error) {
    if (error instanceof DisclaimerRequiredError) return { enabled: false, country, ...error.fields };
    throw error;
  }
  const tax_id_format = resolveTaxIdFormat(country);
  return { enabled: true, country, pack_id: pack.id, version: version.version, tax_id_format };
}
