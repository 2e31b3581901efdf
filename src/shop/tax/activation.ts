/** Changes which stored version is in force. Sales already made keep the version they were taxed under. */
import { withTxn } from '../../db/connection.ts';
import type { CountryPackRow, CountryPackVersionRow } from '../../db/rows/tax.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { manualPackId } from '../../rules/tax/manual-pack.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { definitionOf, getActiveCountryPack } from './active-pack.ts';
import { resetUnknownChargeCategories } from './open-orders.ts';
import { audit, findPack, findVersion } from './pack-store.ts';
import { remapCategories } from './remapping.ts';
import { requireValid, validationChecklist } from './validation.ts';

export interface ActivationOptions {
  actorUserId: string | null;
  acknowledgeCommunityDisclaimer?: boolean;
}

/** The owner must acknowledge the disclaimer of a community pack, once for each pack. */
export class DisclaimerRequiredError extends Refusal {
  override readonly name = 'DisclaimerRequiredError';

  constructor(packId: string, version: string) {
    super(428, 'Community tax pack requires disclaimer acknowledgment before activation', {
      requires_disclaimer: true,
      source_type: 'community',
      pack_id: packId,
      version,
    });
  }
}

/** Leaves exactly one pack of the country active, with the overrides and print templates of the new version. */
function putInForce(pack: CountryPackRow, version: CountryPackVersionRow): void {
  const at = now();
  sql("UPDATE country_packs SET status = 'installed', updated_at = ? WHERE country = ? AND id <> ?").run(
    at,
    pack.country,
    pack.id,
  );
  if (pack.active_version_id) {
    updateRow<CountryPackVersionRow>('country_pack_versions', pack.active_version_id, { status: 'installed' });
    sql('UPDATE tax_overrides SET pack_version_id = ?, updated_at = ? WHERE pack_version_id = ?').run(
      version.id,
      at,
      pack.active_version_id,
    );
  }
  updateRow<CountryPackRow>('country_packs', pack.id, {
    active_version_id: version.id,
    status: 'active',
    updated_at: at,
  });
  updateRow<CountryPackVersionRow>('country_pack_versions', version.id, { status: 'active' });
  sql(
    `UPDATE installed_print_templates SET status = IIF(pack_version_id = ?, 'active', 'installed')
     WHERE pack_id IN (SELECT id FROM country_packs WHERE country = ?)`,
  ).run(version.id, pack.country);
  resetUnknownChargeCategories(getActiveCountryPack(getStoredCountry()));
}

/** Neither switches taxes on nor touches the categories of products. */
export function activateInstalledPack(
  pack: CountryPackRow,
  version: CountryPackVersionRow,
  { actorUserId, acknowledgeCommunityDisclaimer }: ActivationOptions,
): void {
  if (!validationChecklist(version).valid) throw new Refusal(400, 'Tax pack failed activation validation');
  const community = definitionOf(version).sourceType === 'community';
  const unacknowledged = community && !pack.disclaimer_acknowledged_at;
  if (unacknowledged && !acknowledgeCommunityDisclaimer) throw new DisclaimerRequiredError(pack.id, version.version);

  withTxn(() => {
    if (unacknowledged) {
      updateRow<CountryPackRow>('country_packs', pack.id, {
        disclaimer_acknowledged_at: now(),
        disclaimer_acknowledged_by: actorUserId,
      });
    }
    putInForce(pack, version);
    audit('activate_pack', actorUserId, version, {
      previousVersionId: pack.active_version_id,
      automatic: true,
      ...(community && { sourceType: 'community', disclaimerAcknowledged: true }),
    });
  });
}

/** Activating another version of the store's manual pack remaps the categories, as saving the form does. */
function remapIfManual(version: CountryPackVersionRow, actorUserId: string | null): void {
  if (version.pack_id === manualPackId(getStoredCountry())) remapCategories(version, actorUserId);
}

/** Activates the version that the owner picked. If the disclaimer is not acknowledged, the result asks for that. */
export function activatePackVersion(packId: string, versionId: string, options: ActivationOptions) {
  const pack = findPack(packId);
  const version = findVersion(packId, versionId);
  if (!pack || !version) throw new Refusal(404, 'Installed pack version not found');
  if (pack.active_version_id === version.id && pack.status === 'active') {
    return { changed: false, message: 'This version is already active' };
  }
  const validation = requireValid(version, 'Pack version failed activation validation');
  try {
    withTxn(() => {
      activateInstalledPack(pack, version, options);
      remapIfManual(version, options.actorUserId);
    });
  } catch (error) {
    if (error instanceof DisclaimerRequiredError) return { changed: false, ...error.fields };
    throw error;
  }
  return { changed: true, active_version_id: version.id, validation };
}

/** Moves to the newest other usable version, which after an earlier rollback is newer than the active one. */
export function rollBackPack(packId: string, actorUserId: string | null) {
  const pack = findPack(packId) ?? refuse(404, 'Tax pack not found');
  const target =
    sql<CountryPackVersionRow>(
      `SELECT * FROM country_pack_versions WHERE pack_id = ? AND id <> ? AND status NOT IN ('revoked', 'incompatible')
       ORDER BY published_at DESC, created_at DESC, rowid DESC LIMIT 1`,
    ).get(pack.id, pack.active_version_id) ?? refuse(400, 'No previous installed version is available for rollback');
  const validation = requireValid(target, 'Rollback target failed activation validation');
  withTxn(() => {
    putInForce(pack, target);
    audit('rollback_pack', actorUserId, target, {
      previousVersionId: pack.active_version_id,
      rollbackVersionId: target.id,
    });
    remapIfManual(target, actorUserId);
  });
  return { active_version_id: target.id, validation };
}
