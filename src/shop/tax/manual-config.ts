/** Saves the store's own description of its taxes as a new version of its manual pack, and puts that in force. */
import { withTxn } from '../../db/connection.ts';
import type { CountryPackVersionRow } from '../../db/rows/tax.ts';
import { settingOr, upsertSettings } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { sha256Hex } from '../../platform/digest.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { buildManualPack, manualPackId } from '../../rules/tax/manual-pack.ts';
import { LOCAL_PUBLISHER, type TaxPack } from '../../rules/tax/pack.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { activateInstalledPack } from './activation.ts';
import { readStoredPack } from './active-pack.ts';
import { categoriseUncategorised } from './catalog-defaults.ts';
import { audit, findActiveVersion, newVersionRow, persistPackArtifacts } from './pack-store.ts';
import { remapCategories } from './remapping.ts';
import { requireValid } from './validation.ts';

/** The official pack that the save replaces, once the owner has confirmed that. */
function officialPackToReplace(country: string, confirmed: boolean): string | null {
  // Active packs of the local publisher are left out, so saving over an earlier manual
  // configuration needs no confirmation.
  const packId = sqlValue<string>(
    "SELECT id FROM country_packs WHERE country = ? AND status = 'active' AND publisher <> ?",
  ).get(country, LOCAL_PUBLISHER);
  if (packId && !confirmed) {
    // The refusal carries the pack's id and can_override, which lets the caller ask the owner and
    // send the same form again with override set.
    throw new Refusal(
      409,
      `An official tax pack is already active for ${country}. Confirm replacing it with your manual configuration.`,
      { active_pack_id: packId, can_override: true },
    );
  }
  return packId ?? null;
}

/**
 * The pack is serialised once, and that same string is both stored and hashed. Serialising it
 * separately for each use would risk a digest that does not fit the stored text. There is no
 * signature, as the pack is made in the store.
 */
function versionRowOf(pack: TaxPack): CountryPackVersionRow {
  const { id, publisher, country, jurisdiction, version, publishedAt } = pack;
  const text = JSON.stringify(pack);
  return newVersionRow(pack, {
    manifest_json: JSON.stringify({ id, publisher, country, jurisdiction, version, publishedAt }),
    pack_json: text,
    digest: sha256Hex(text),
    signature: null,
  });
}

export function saveManualConfig(form: Fields, actorUserId: string | null) {
  const country = getStoredCountry().toUpperCase();
  if (!/^[A-Z]{2}$/.test(country)) throw new Refusal(400, 'A valid store country must be set in Settings first');
  // Only the boolean true confirms; the text "true" does not. The question comes before the pack
  // is built, so a refusal leaves nothing behind.
  const replacedOfficialPackId = officialPackToReplace(country, form.override === true);
  // The current pack is the active manual version, if there is one. The stored versions include
  // inactive ones too, so the builder is given every version text already used under this id.
  const pack = buildManualPack(form, {
    country,
    currency: settingOr('currency', ''),
    savedAt: new Date(),
    current: readStoredPack(findActiveVersion(manualPackId(country))?.pack_json),
    storedVersions: sqlValue<string>('SELECT version FROM country_pack_versions WHERE pack_id = ?').all(
      manualPackId(country),
    ),
  });
  const version = versionRowOf(pack);
  // Validated outside the transaction, so an invalid form leaves the configuration in force
  // untouched.
  const validation = requireValid(version, 'Manual tax configuration failed validation');

  // Storing, activating, remapping, auditing and switching taxes on succeed or fail together, so a
  // failed save does not leave the store between two configurations.
  return withTxn(() => {
    // The inner call runs first: the version has to be stored before it can be activated, and the
    // pack row it returns is what activation works on.
    activateInstalledPack(persistPackArtifacts(version, pack), version, { actorUserId });
    const remapped = remapCategories(version, actorUserId);
    categoriseUncategorised(pack);
    audit('save_manual_config', actorUserId, version, {
      replacedOfficialPackId,
      categoryCount: pack.categories.length,
      ruleCount: pack.rules.length,
    });
    upsertSettings({ taxes_enabled: 'true' });
    return { pack_id: pack.id, version_id: version.id, version: pack.version, remapped, validation };
  });
}
