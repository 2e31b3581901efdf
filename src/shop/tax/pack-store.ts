/** The stored form of packs, their versions and what is derived from them, and the trail of changes to them. */
import type {
  CountryPackRow,
  CountryPackVersionRow,
  TaxCategoryRow,
  TaxConfigAuditRow,
  TaxRuleRow,
} from '../../db/rows/tax.ts';
import { insertRow, one, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { bundledPackVersionId } from '../../rules/tax/generic-pack.ts';
import type { TaxPack } from '../../rules/tax/pack.ts';
import type { PackPrintTemplate } from './feed/artifact.ts';

type AuditAction =
  | 'install_downloaded_pack'
  | 'reinstall_pack'
  | 'activate_pack'
  | 'rollback_pack'
  | 'save_manual_config'
  | 'remap_categories'
  | 'create_override'
  | 'update_override'
  | 'reset_override';

type VersionOrigin = Pick<CountryPackVersionRow, 'manifest_json' | 'pack_json' | 'digest' | 'signature'>;

export function findPack(id: string): CountryPackRow | undefined {
  return sql<CountryPackRow>('SELECT * FROM country_packs WHERE id = ?').get(id);
}

export function findVersion(packId: string, versionId: string | null | undefined): CountryPackVersionRow | undefined {
  return sql<CountryPackVersionRow>('SELECT * FROM country_pack_versions WHERE id = ? AND pack_id = ?').get(
    versionId ?? null,
    packId,
  );
}

export function findActiveVersion(packId: string): CountryPackVersionRow | undefined {
  return findVersion(packId, findPack(packId)?.active_version_id);
}

export function newVersionRow(pack: TaxPack, origin: VersionOrigin): CountryPackVersionRow {
  return {
    id: bundledPackVersionId(pack),
    pack_id: pack.id,
    version: pack.version,
    schema_version: pack.schemaVersion,
    ...origin,
    effective_from: pack.effectiveFrom,
    effective_to: pack.effectiveTo || null,
    min_mirel_version: pack.minMirelVersion,
    published_at: pack.publishedAt,
    status: 'installed',
    created_at: now(),
  };
}

/** Stores a new version with its content, and the pack's own row if it has none. Runs in the caller's transaction. */
export function persistPackArtifacts(
  version: CountryPackVersionRow,
  pack: TaxPack,
  templates: readonly PackPrintTemplate[] = [],
): CountryPackRow {
  const row = sql<CountryPackRow>(
    `INSERT INTO country_packs (id, publisher, country, jurisdiction, status, created_at, updated_at)
     VALUES (?, ?, ?, ?, 'installed', ?, ?) ON CONFLICT(id) DO UPDATE SET updated_at = excluded.updated_at RETURNING *`,
  ).get(pack.id, pack.publisher, pack.country, pack.jurisdiction, version.created_at, version.created_at);
  insertRow<CountryPackVersionRow>('country_pack_versions', version);
  persistPackContent(version, pack, templates, version.created_at);
  return one(row);
}

/** Rebuilds a stored version's categories, rules and templates. Runs in the caller's transaction. */
export function replacePackContent(
  version: CountryPackVersionRow,
  pack: TaxPack,
  templates: readonly PackPrintTemplate[],
): void {
  for (const table of ['tax_categories', 'tax_rules', 'installed_print_templates']) {
    sql(`DELETE FROM ${table} WHERE pack_version_id = ?`).run(version.id);
  }
  persistPackContent(version, pack, templates, now());
}

function persistPackContent(
  version: CountryPackVersionRow,
  pack: TaxPack,
  templates: readonly PackPrintTemplate[],
  installedAt: string,
): void {
  const owned = { pack_version_id: version.id, created_at: installedAt };
  for (const category of pack.categories) {
    insertRow<TaxCategoryRow>('tax_categories', {
      ...owned,
      id: `${version.id}:category:${category.id}`,
      category_id: category.id,
      label: category.label,
      default_behavior: category.defaultBehavior || null,
      definition_json: JSON.stringify(category),
    });
  }
  for (const rule of pack.rules) {
    insertRow<TaxRuleRow>('tax_rules', {
      ...owned,
      id: `${version.id}:rule:${rule.id}`,
      rule_id: rule.id,
      label: rule.label,
      calculation_type: rule.type,
      rate: rule.rate ? String(rule.rate) : null,
      amount: rule.amount ? String(rule.amount) : null,
      applies_per: rule.appliesPer || null,
      base_rule_ids: JSON.stringify(rule.baseRuleIds ?? []),
      definition_json: JSON.stringify(rule),
    });
  }
  for (const template of templates) persistPrintTemplate(version, template, installedAt);
}

/** A template id exists once across all packs: it belongs to the version that delivered it last. */
function persistPrintTemplate(version: CountryPackVersionRow, template: PackPrintTemplate, installedAt: string): void {
  sql(
    `INSERT OR REPLACE INTO installed_print_templates (template_id, pack_id, pack_version_id, country, jurisdiction,
       display_name, paper_widths_json, renderer_json, template_payload_json, status, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    template.id,
    version.pack_id,
    version.id,
    template.country,
    template.jurisdiction,
    template.displayName,
    JSON.stringify(template.paperColumns.map((columns) => `cols-${columns}`)),
    JSON.stringify(template.renderer),
    JSON.stringify(template.templatePayload),
    version.status === 'active' ? 'active' : 'installed',
    installedAt,
  );
}

export function audit(
  action: AuditAction,
  actorUserId: string | null,
  version: CountryPackVersionRow,
  details: object,
  overrideId: string | null = null,
): void {
  insertRow<TaxConfigAuditRow>('tax_config_audit', {
    action,
    pack_id: version.pack_id,
    pack_version_id: version.id,
    override_id: overrideId,
    actor_user_id: actorUserId,
    details_json: JSON.stringify(details),
    created_at: now(),
  });
}
