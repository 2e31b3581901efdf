/** Finds the pack that a sale is taxed under. */
import type { CountryPackRow, CountryPackVersionRow } from '../../db/rows/tax.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { parseJson, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { hasPackStructure } from '../../rules/tax/checklist.ts';
import { getBundledCountryPack } from '../../rules/tax/generic-pack.ts';
import type { TaxPack } from '../../rules/tax/pack.ts';

const IN_FORCE = `FROM country_packs p JOIN country_pack_versions v ON v.id = p.active_version_id
  WHERE p.country IN (?, '*') AND p.status = 'active' ORDER BY p.country = '*', p.updated_at DESC LIMIT 1`;

const MAX_PARSED_PACKS = 32;

/** Keyed by the text itself, so neither a rolled-back write nor a restore can leave a stale entry. */
const parsedPacks = new Map<string, TaxPack | null>();

/** The pack of a stored text, or null when it is damaged. The result is shared: never change it. */
export function readStoredPack(packJson: string | undefined): TaxPack | null {
  if (packJson === undefined) return null;
  let pack = parsedPacks.get(packJson);
  if (pack === undefined) {
    const value = parseJson(packJson);
    pack = hasPackStructure(value) ? value : null;
    if (parsedPacks.size >= MAX_PARSED_PACKS) parsedPacks.clear();
    parsedPacks.set(packJson, pack);
  }
  return pack;
}

/** For callers that need the pack of this version and have no fallback. */
export function definitionOf(version: CountryPackVersionRow): TaxPack {
  const pack = readStoredPack(version.pack_json);
  if (!pack) throw new Error(`Tax pack ${version.id} is malformed`);
  return pack;
}

/** The country's own active pack, else the one for all countries, else the built-in one. */
export function getActiveCountryPack(country: string): TaxPack {
  // A shop must be able to sell even when its tax tables cannot be read.
  const text = unlessUnreadable(() => sqlValue<string>(`SELECT v.pack_json ${IN_FORCE}`).get(country));
  return readStoredPack(text) ?? getBundledCountryPack(country);
}

/** The version that a line was sold under, whatever its status now; else the active pack of the fallback country. */
export function getCountryPackByVersion(packId: unknown, version: unknown, fallbackCountry = ''): TaxPack {
  const text = unlessUnreadable(() =>
    sqlValue<string>('SELECT pack_json FROM country_pack_versions WHERE pack_id = ? AND version = ?').get(
      trimmedText(packId),
      trimmedText(version),
    ),
  );
  return readStoredPack(text) ?? getActiveCountryPack(fallbackCountry);
}

/** The stored rows of the pack in force, for the operations that configure it. */
export function activePackForCountry(country: string) {
  const version =
    sql<CountryPackVersionRow>(`SELECT v.* ${IN_FORCE}`).get(country) ??
    refuse(409, `No active tax pack is installed for ${country}`);
  const pack = one(sql<CountryPackRow>('SELECT * FROM country_packs WHERE id = ?').get(version.pack_id));
  return { pack, version, definition: definitionOf(version) };
}
