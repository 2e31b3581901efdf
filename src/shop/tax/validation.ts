/** Runs the pack checklist on a version row, stored or about to be. */
import type { CountryPackVersionRow } from '../../db/rows/tax.ts';
import { sqlValue } from '../../db/sql.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { host } from '../../platform/host.ts';
import { fieldsOf, ownValue, parseJson } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { checkPack, type PackValidation } from '../../rules/tax/checklist.ts';
import { BUNDLED_COUNTRY_PACKS } from '../../rules/tax/generic-pack.ts';
import { LOCAL_PUBLISHER, type TaxPack } from '../../rules/tax/pack.ts';
import { definitionOf, readStoredPack } from './active-pack.ts';
import { LEGACY_TRUSTED_PACK_DIGESTS } from './feed/release-feed.ts';
import { verifyTaxPackSignature } from './feed/signature.ts';

/** A plugin's digest and signature cover the whole artifact, which the manifest keeps for that reason. */
function signedTextOf(version: CountryPackVersionRow): string {
  const { signedArtifactJson } = fieldsOf(parseJson(version.manifest_json));
  return typeof signedArtifactJson === 'string' ? signedArtifactJson : version.pack_json;
}

function isTrusted(pack: TaxPack, signedText: string, signature: string | null, publicKey?: string): boolean {
  if (pack.publisher === LOCAL_PUBLISHER) return signature === null;
  const compact = JSON.stringify(pack);
  if (BUNDLED_COUNTRY_PACKS.some((bundled) => JSON.stringify(bundled) === compact)) return true;
  return signature
    ? verifyTaxPackSignature(signedText, signature, publicKey)
    : ownValue(LEGACY_TRUSTED_PACK_DIGESTS, pack.id) === sha256Hex(compact);
}

function overrideCategoryIds(packId: string): unknown[] {
  const values = sqlValue<string>(
    `SELECT value_json FROM tax_overrides
     WHERE pack_version_id = (SELECT active_version_id FROM country_packs WHERE id = ?)`,
  ).all(packId);
  return values.map((value) => fieldsOf(parseJson(value)).categoryId).filter((categoryId) => categoryId != null);
}

/** Errors in the content are returned as failed checks. It throws only when the pack's structure is wrong. */
export function validationChecklist(version: CountryPackVersionRow, publicKey?: string): PackValidation {
  if (parseJson(version.pack_json) === undefined) {
    return { valid: false, checks: [{ id: 1, passed: false, message: 'Pack JSON is invalid' }] };
  }
  const pack = definitionOf(version);
  const signedText = signedTextOf(version);
  const activeText = sqlValue<string>(
    "SELECT pack_json FROM country_pack_versions WHERE pack_id = ? AND status = 'active'",
  ).get(version.pack_id);
  return checkPack(pack, {
    row: version,
    appVersion: host().version,
    digestMatches: version.digest === sha256Hex(signedText),
    trusted: isTrusted(pack, signedText, version.signature, publicKey),
    activePack: readStoredPack(activeText),
    overrideCategoryIds: overrideCategoryIds(version.pack_id),
  });
}

/** The checklist of a version that passes it. Otherwise refuses with this message and the checklist. */
export function requireValid(version: CountryPackVersionRow, message: string, publicKey?: string): PackValidation {
  const validation = validationChecklist(version, publicKey);
  if (!validation.valid) throw new Refusal(400, message, { validation });
  return validation;
}
