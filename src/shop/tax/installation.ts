/** Brings packs from the catalogue into the database. Nothing is written until a download has passed every check. */
import { withTxn } from '../../db/connection.ts';
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import type { CountryPackVersionRow } from '../../db/rows/tax.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { hasPackStructure } from '../../rules/tax/checklist.ts';
import { bundledPackVersionId } from '../../rules/tax/generic-pack.ts';
import { LOCAL_PUBLISHER, type TaxPack } from '../../rules/tax/pack.ts';
import { downloadAndVerifyTaxPack, type VerifiedDownload } from './feed/artifact.ts';
import { type CatalogEntry, fetchRemoteTaxPackCatalog } from './feed/catalog.ts';
import type { FeedOptions } from './feed/fetch-text.ts';
import { audit, findPack, findVersion, newVersionRow, persistPackArtifacts, replacePackContent } from './pack-store.ts';
import { requireValid } from './validation.ts';

export interface InstallOptions extends FeedOptions {
  actorUserId: string | null;
}

/**
 * Installing and reinstalling both put this into their audit entry, so the origin of the content
 * can be traced.
 */
function provenance({ version, digest, downloadUrl }: CatalogEntry) {
  return { source: 'github_release', version, digest, downloadUrl };
}

/**
 * Turns loosely typed fields into a TaxPack. The download has compared identity fields only, so
 * the structure still has to be proved here.
 */
function packOf({ pack }: VerifiedDownload): TaxPack {
  if (!hasPackStructure(pack)) throw new Error('Tax pack JSON is invalid');
  return pack;
}

/**
 * Looks for exactly this version and not the newest. The catalogue is fetched anew on each call.
 */
async function findCatalogEntry(packId: string, version: string, options: FeedOptions) {
  const { catalog } = await fetchRemoteTaxPackCatalog(options);
  return catalog.packs.find((entry) => entry.id === packId && entry.version === version);
}

/** Installs without activating. */
export function installDownload(download: VerifiedDownload, options: InstallOptions) {
  const { entry, artifactJson, packJson, signature } = download;
  const stored = findPack(entry.id);
  // An id stays tied to the publisher, country and jurisdiction it was first stored with. A new
  // version that changes one of them is refused, while an id not yet stored has nothing to
  // conflict with.
  if (stored && (['publisher', 'country', 'jurisdiction'] as const).some((field) => stored[field] !== entry[field])) {
    throw new Refusal(409, 'Downloaded pack identity conflicts with the installed pack');
  }
  // The row id is derived from the entry, so installing the same version twice finds the first row
  // and stops. Deriving its content again is the task of reinstallPackVersion.
  if (findVersion(entry.id, bundledPackVersionId(entry))) {
    throw new Refusal(409, 'This tax pack version is already installed');
  }

  const pack = packOf(download);
  // The signature belongs to the signed text. Where that differs from packJson, as it can for a
  // plugin, it is kept inside the manifest. Where both are equal the value is undefined, and
  // JSON.stringify leaves the key out.
  const version = newVersionRow(pack, {
    manifest_json: JSON.stringify({
      ...entry,
      signedArtifactJson: artifactJson === packJson ? undefined : artifactJson,
    }),
    pack_json: packJson,
    digest: entry.digest,
    signature,
  });
  // Runs before the transaction opens, so a failed validation has nothing to undo.
  const validation = requireValid(version, 'Downloaded pack failed installation validation', options.publicKey);
  // Content and audit entry are written together, so neither exists without the other.
  withTxn(() => {
    persistPackArtifacts(version, pack, download.printTemplates);
    audit('install_downloaded_pack', options.actorUserId, version, provenance(entry));
  });
  return { packId: pack.id, versionId: version.id, version: pack.version, validation };
}

export async function installCatalogVersion(packId: unknown, version: unknown, options: InstallOptions) {
  if (typeof packId !== 'string' || typeof version !== 'string' || !packId || !version) {
    throw new Refusal(400, 'pack_id and version are required');
  }
  // Taken before the first await, so that the request stays with the database it started on.
  const inSameDatabase = bindToDatabase(options.signal);
  const entry =
    (await findCatalogEntry(packId, version, options)) ?? refuse(404, 'Tax pack version is not in the current catalog');
  const download = await downloadAndVerifyTaxPack(entry, options);
  // The checks for conflicts and duplicates are part of installDownload, so they see the database
  // as it is after the download and not as it was before.
  return inSameDatabase(() => installDownload(download, options));
}

/** Derives a version's categories, rules and templates again from a fresh download. The version row stays as it is. */
export async function reinstallPackVersion(packId: string, versionId: string, options: InstallOptions) {
  const inSameDatabase = bindToDatabase(options.signal);
  // An unknown version is refused here, before any request goes out. Only the version text is kept
  // from this read.
  const { version } = requireVersion(packId, versionId);
  // Packs built in the store have no catalogue entry to download again.
  if (findPack(packId)?.publisher === LOCAL_PUBLISHER) {
    throw new Refusal(400, 'Manually-built tax configurations do not need reinstalling');
  }
  const entry =
    (await findCatalogEntry(packId, version, options)) ??
    refuse(404, 'This tax plugin version is no longer available in the plugin catalog');
  const download = await downloadAndVerifyTaxPack(entry, options);
  // Read again: the version may have been activated or replaced during the download, and its templates follow it.
  return inSameDatabase(() => replaceContent(requireVersion(packId, versionId), download, options));
}

function requireVersion(packId: string, versionId: string): CountryPackVersionRow {
  return findVersion(packId, versionId) ?? refuse(404, 'Installed tax pack version not found');
}

function replaceContent(version: CountryPackVersionRow, download: VerifiedDownload, options: InstallOptions) {
  const pack = packOf(download);
  // The row was read again after the download, so the pack is compared with what is stored now.
  if (pack.id !== version.pack_id || pack.version !== version.version) {
    throw new Refusal(409, 'Downloaded artifact does not match the installed pack version');
  }
  // Validates the stored row, because that row remains in place. The download supplies only the
  // content derived from it.
  requireValid(version, 'Tax plugin failed reinstall validation', options.publicKey);
  const templateCount = download.printTemplates.length;
  withTxn(() => {
    replacePackContent(version, pack, download.printTemplates);
    audit('reinstall_pack', options.actorUserId, version, { ...provenance(download.entry), templateCount });
  });
  return { packId: version.pack_id, versionId: version.id, version: version.version, templateCount };
}
