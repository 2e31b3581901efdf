/** What the settings screens read about the installed packs. */
import type {
  CountryPackRow,
  CountryPackVersionRow,
  TaxCategoryRow,
  TaxConfigAuditRow,
  TaxOverrideRow,
  TaxRuleRow,
} from '../../db/rows/tax.ts';
import { sql } from '../../db/sql.ts';
import { parseJson, toNumber } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import { refuse } from '../../rules/refusal.ts';
import { LOCAL_PUBLISHER } from '../../rules/tax/pack.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { findPack } from './pack-store.ts';
import { validationChecklist } from './validation.ts';

const DEFAULT_AUDIT_ROWS = 100;
const MAX_AUDIT_ROWS = 500;
/**
 * Shared by both version queries, so the list and the detail view show versions in the same order.
 */
const NEWEST_FIRST = 'ORDER BY published_at DESC, version DESC';

interface OverrideCandidate {
  id: string;
  name: string;
  tax_category_id: string | null;
}

/**
 * The order of the tests is the precedence. A revoked pack with overrides shows "Revoked", and a
 * local pack with two overrides shows "Customized" and not "Local".
 */
function trustStatus(pack: CountryPackRow, overrideCount: number): string {
  if (pack.status === 'revoked') return 'Revoked';
  if (pack.status === 'incompatible') return 'Incompatible';
  if (overrideCount > 0) return 'Customized';
  return pack.publisher === LOCAL_PUBLISHER ? 'Local' : 'Official';
}

export function listPacks() {
  const country = getStoredCountry();
  // Packs of the store's country come first, then those for "*", then the rest by country. A pack
  // without an active version counts 0 overrides, because a comparison with NULL matches no row.
  const packs = sql<CountryPackRow & { override_count: number }>(
    `SELECT p.*, (SELECT COUNT(*) FROM tax_overrides WHERE pack_version_id = p.active_version_id) AS override_count
     FROM country_packs p ORDER BY p.country = ? DESC, p.country = '*' DESC, p.country, p.publisher, p.id`,
  ).all(country);
  // One query fetches the versions of all packs, which avoids a query per pack. The long text
  // columns are left out, as the list does not show them.
  const versions = groupBy(
    sql<Omit<CountryPackVersionRow, 'manifest_json' | 'pack_json' | 'signature'>>(
      `SELECT pack_id, id, version, schema_version, digest, effective_from, effective_to, min_mirel_version,
         published_at, status, created_at FROM country_pack_versions ${NEWEST_FIRST}`,
    ).all(),
    (version) => version.pack_id,
  );
  // An active pack of the store's own country takes precedence over the "*" pack. For a store in
  // IN with both active, only the IN pack is flagged; without an active IN pack, the "*" one is.
  const servedAs = packs.some((pack) => pack.status === 'active' && pack.country === country) ? country : '*';
  return {
    store_country: country,
    packs: packs.map((pack) => ({
      ...pack,
      trust_status: trustStatus(pack, pack.override_count),
      active_for_store: pack.status === 'active' && pack.country === servedAs,
      versions: (versions.get(pack.id) ?? []).map(({ pack_id: _, ...version }) => version),
    })),
  };
}

export function listAudit(requestedLimit: unknown) {
  // A limit that converts to nothing usable becomes 100, and the rest is held between 1 and 500: 0
  // gives 100, -5 gives 1 and 9999 gives 500. A fraction is cut off below, so 20.7 asks for 20
  // rows.
  const limit = Math.min(Math.max(toNumber(requestedLimit) || DEFAULT_AUDIT_ROWS, 1), MAX_AUDIT_ROWS);
  return sql<TaxConfigAuditRow & { actor_name: string | null }>(
    `SELECT a.*, u.name AS actor_name FROM tax_config_audit a LEFT JOIN users u ON u.id = a.actor_user_id
     ORDER BY a.id DESC LIMIT ?`,
  )
    .all(Math.floor(limit))
    .map((row) => ({ ...row, details: parseJson(row.details_json) ?? null }));
}

/**
 * Adds the parsed form beside the stored text. Text that cannot be parsed gives an empty object,
 * so one bad row does not break the screen.
 */
function withDefinition<Row extends { definition_json: string }>(row: Row) {
  return { ...row, definition: parseJson(row.definition_json) ?? {} };
}

/**
 * Null is a valid argument and stands for a pack without an active version. In SQL nothing equals
 * NULL, so all three lists come back empty.
 */
function contentOf(versionId: string | null) {
  const categories = sql<Omit<TaxCategoryRow, 'id' | 'pack_version_id' | 'created_at'>>(
    'SELECT category_id, label, default_behavior, definition_json FROM tax_categories WHERE pack_version_id = ? ORDER BY label',
  ).all(versionId);
  const rules = sql<Omit<TaxRuleRow, 'id' | 'pack_version_id' | 'created_at'>>(
    `SELECT rule_id, label, calculation_type, rate, amount, applies_per, base_rule_ids, definition_json
     FROM tax_rules WHERE pack_version_id = ? ORDER BY label`,
  ).all(versionId);
  // The name is looked up by entity type, and for types other than product and addon the type
  // itself serves as the name. The left join keeps overrides whose creator has no user row.
  const overrides = sql<TaxOverrideRow & { created_by_name: string | null; entity_name: string | null }>(
    `SELECT o.*, u.name AS created_by_name,
       CASE o.entity_type
         WHEN 'product' THEN (SELECT name FROM products WHERE id = o.entity_id)
         WHEN 'addon' THEN (SELECT name FROM addons WHERE id = o.entity_id)
         ELSE o.entity_type
       END AS entity_name
     FROM tax_overrides o LEFT JOIN users u ON u.id = o.created_by_user_id
     WHERE o.pack_version_id = ? ORDER BY o.updated_at DESC`,
  ).all(versionId);
  return {
    categories: categories.map(withDefinition),
    rules: rules.map((rule) => ({ ...withDefinition(rule), base_rule_ids: parseJson(rule.base_rule_ids) ?? [] })),
    overrides: overrides.map((override) => ({ ...override, value: parseJson(override.value_json) ?? null })),
  };
}

/**
 * Products can be deleted softly and are checked for that as well, while addons have only the
 * active flag to go by.
 */
function overrideCandidates() {
  return {
    products: sql<OverrideCandidate>(
      'SELECT id, name, tax_category_id FROM products WHERE is_active = 1 AND deleted_at IS NULL ORDER BY name',
    ).all(),
    addons: sql<OverrideCandidate>(
      'SELECT id, name, tax_category_id FROM addons WHERE is_active = 1 ORDER BY name',
    ).all(),
  };
}

/**
 * Drops the long pack text by leaving it out of a copy. The row passed in stays complete, which
 * matters because describePack still parses and validates the active one.
 */
function withoutPackText({ pack_json: _, ...version }: CountryPackVersionRow) {
  return version;
}

export function describePack(packId: string) {
  const pack = findPack(packId) ?? refuse(404, 'Tax pack not found');
  // Reads whole rows, since the active version is taken from this result and its pack text is
  // needed below.
  const versions = sql<CountryPackVersionRow>(
    `SELECT * FROM country_pack_versions WHERE pack_id = ? ${NEWEST_FIRST}`,
  ).all(packId);
  // Without an active version nothing matches, and the answer then carries null for active_version
  // and empty lists for the content.
  const active = versions.find(({ id }) => id === pack.active_version_id);
  const content = contentOf(active?.id ?? null);
  // Categories, rules and overrides are spread into the top level of the answer. The overrides
  // already loaded supply the count for the trust status, so no second count is needed.
  return {
    pack: { ...pack, trust_status: trustStatus(pack, content.overrides.length) },
    versions: versions.map((row) => ({ ...withoutPackText(row), manifest: parseJson(row.manifest_json) ?? {} })),
    active_version: active
      ? {
          ...withoutPackText(active),
          definition: parseJson(active.pack_json) ?? null,
          validation: validationChecklist(active),
        }
      : null,
    ...content,
    targets: overrideCandidates(),
  };
}
