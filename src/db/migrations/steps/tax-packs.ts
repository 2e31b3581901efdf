/*
 * Creates the tables for country tax packs and fills them from the packs bundled with the
 * application. For each pack, `registerBundledTaxPacks` writes the pack row, then its version,
 * then the categories and rules, and adds an audit entry if the version is new. Versions,
 * categories and rules are inserted once and then left alone; only the pack row is updated on
 * later runs. The version id ties all these rows together.
 */
import type { Database } from 'better-sqlite3';
import { sha256Hex } from '../../../platform/digest.ts';
import { BUNDLED_COUNTRY_PACKS, bundledPackVersionId } from '../../../rules/tax/generic-pack.ts';
import type { TaxPack } from '../../../rules/tax/pack.ts';
import { now } from '../../timestamps.ts';

/**
 * Kept as a separate string so that it can also run without the other tables. It must be declared
 * before `TAX_PACK_TABLES`, which embeds it as soon as the module loads.
 */
export const INSTALLED_PRINT_TEMPLATES = `
  CREATE TABLE IF NOT EXISTS installed_print_templates (
    template_id TEXT PRIMARY KEY,
    pack_id TEXT NOT NULL,
    pack_version_id TEXT NOT NULL,
    country TEXT NOT NULL,
    jurisdiction TEXT NOT NULL,
    display_name TEXT NOT NULL,
    paper_widths_json TEXT NOT NULL,
    renderer_json TEXT NOT NULL,
    template_payload_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'installed',
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_installed_print_templates_pack_version
    ON installed_print_templates (pack_version_id);
`;

/**
 * The links between these tables are plain text columns without foreign keys, so SQLite neither
 * checks them nor cascades a delete. The UNIQUE constraints allow one row for each version of a
 * pack, and one for each category or rule within a version.
 */
export const TAX_PACK_TABLES = `
  CREATE TABLE IF NOT EXISTS country_packs (
    id TEXT PRIMARY KEY,
    publisher TEXT NOT NULL,
    country TEXT NOT NULL,
    jurisdiction TEXT NOT NULL,
    active_version_id TEXT,
    status TEXT NOT NULL DEFAULT 'installed',
    disclaimer_acknowledged_at TEXT,
    disclaimer_acknowledged_by TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS country_pack_versions (
    id TEXT PRIMARY KEY,
    pack_id TEXT NOT NULL,
    version TEXT NOT NULL,
    schema_version INTEGER NOT NULL,
    manifest_json TEXT NOT NULL,
    pack_json TEXT NOT NULL,
    digest TEXT,
    signature TEXT,
    effective_from TEXT NOT NULL,
    effective_to TEXT,
    min_mirel_version TEXT NOT NULL,
    published_at TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'staged',
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (pack_id, version)
  );
  CREATE INDEX IF NOT EXISTS idx_country_pack_versions_pack ON country_pack_versions (pack_id);
  CREATE TABLE IF NOT EXISTS tax_categories (
    id TEXT PRIMARY KEY,
    pack_version_id TEXT NOT NULL,
    category_id TEXT NOT NULL,
    label TEXT NOT NULL,
    default_behavior TEXT,
    definition_json TEXT NOT NULL,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (pack_version_id, category_id)
  );
  CREATE INDEX IF NOT EXISTS idx_tax_categories_pack_version ON tax_categories (pack_version_id);
  CREATE TABLE IF NOT EXISTS tax_rules (
    id TEXT PRIMARY KEY,
    pack_version_id TEXT NOT NULL,
    rule_id TEXT NOT NULL,
    label TEXT NOT NULL,
    calculation_type TEXT NOT NULL,
    rate TEXT,
    amount TEXT,
    applies_per TEXT,
    base_rule_ids TEXT,
    definition_json TEXT NOT NULL,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (pack_version_id, rule_id)
  );
  CREATE INDEX IF NOT EXISTS idx_tax_rules_pack_version ON tax_rules (pack_version_id);
  CREATE TABLE IF NOT EXISTS tax_overrides (
    id TEXT PRIMARY KEY,
    pack_version_id TEXT NOT NULL,
    entity_type TEXT NOT NULL,
    entity_id TEXT,
    field_name TEXT NOT NULL,
    value_json TEXT NOT NULL,
    created_by_user_id TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_tax_overrides_pack_version ON tax_overrides (pack_version_id);
  CREATE TABLE IF NOT EXISTS tax_config_audit (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    action TEXT NOT NULL,
    pack_id TEXT,
    pack_version_id TEXT,
    override_id TEXT,
    actor_user_id TEXT,
    details_json TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  ${INSTALLED_PRINT_TEMPLATES}`;

export function registerBundledTaxPacks(db: Database): void {
  db.exec(TAX_PACK_TABLES);
  // Taken once, so the rows written in one run carry the same time.
  const at = now();
  for (const pack of BUNDLED_COUNTRY_PACKS) {
    const versionId = bundledPackVersionId(pack);
    // Has to be read before `insertVersion`, which adds that very row; read afterwards, it would
    // be true for a new version as well and the audit entry would never be written.
    const known = db.prepare('SELECT 1 FROM country_pack_versions WHERE id = ?').get(versionId) !== undefined;
    upsertPack(db, pack, versionId, at);
    insertVersion(db, pack, versionId, at);
    insertCategoriesAndRules(db, pack, versionId, at);
    // The writes above run for known versions too: they refresh the pack row and fill in
    // categories or rules that are absent. Only the audit entry is limited to the first install,
    // so repeated runs do not fill the log.
    if (known) continue;
    db.prepare(
      `INSERT INTO tax_config_audit (action, pack_id, pack_version_id, details_json, created_at)
       VALUES ('install_bundled_pack', ?, ?, ?, ?)`,
    ).run(pack.id, versionId, JSON.stringify({ source: 'application_bundle', version: pack.version }), at);
  }
}

function upsertPack(db: Database, pack: TaxPack, versionId: string, at: string): void {
  // In the conflict branch, a bare `active_version_id` means the stored value and `excluded` the
  // new one. A pack that is active on version 1 stays there when version 2 is bundled; the new id
  // is taken only where none was set. `status` and `created_at` are not in the update, so they
  // keep their stored values.
  db.prepare(
    `INSERT INTO country_packs (id, publisher, country, jurisdiction, active_version_id, status, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'active', ?, ?)
     ON CONFLICT (id) DO UPDATE SET
       publisher = excluded.publisher, country = excluded.country, jurisdiction = excluded.jurisdiction,
       active_version_id = COALESCE(active_version_id, excluded.active_version_id), updated_at = excluded.updated_at`,
  ).run(pack.id, pack.publisher, pack.country, pack.jurisdiction, versionId, at, at);
}

function insertVersion(db: Database, pack: TaxPack, versionId: string, at: string): void {
  const { id, publisher, country, jurisdiction, version, publishedAt } = pack;
  // Serialized once, so the digest covers exactly the text that goes into `pack_json`. Calling
  // `JSON.stringify` on a changed object for either one would make the two disagree.
  const packJson = JSON.stringify(pack);
  // A version that is already stored is ignored as a whole. Changed pack content under the same
  // version id therefore does not reach the database; it needs a new id. `signature` is left out
  // of the column list and stays NULL.
  db.prepare(
    `INSERT OR IGNORE INTO country_pack_versions (
       id, pack_id, version, schema_version, manifest_json, pack_json, digest,
       effective_from, effective_to, min_mirel_version, published_at, status, created_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'active', ?)`,
  ).run(
    versionId,
    id,
    version,
    pack.schemaVersion,
    JSON.stringify({ id, publisher, country, jurisdiction, version, publishedAt }),
    packJson,
    sha256Hex(packJson),
    pack.effectiveFrom,
    pack.effectiveTo ?? null,
    pack.minMirelVersion,
    publishedAt,
    at,
  );
}

/**
 * Row ids are built from the version, so two versions of a pack can hold the same category side by
 * side: version id 'v1' and category 'food' give 'v1:category:food'. The word in the middle also
 * keeps a category and a rule with equal ids apart. The full object goes into `definition_json`,
 * so fields without a column of their own are kept.
 */
function insertCategoriesAndRules(db: Database, pack: TaxPack, versionId: string, at: string): void {
  const insertCategory = db.prepare(
    `INSERT OR IGNORE INTO tax_categories (
       id, pack_version_id, category_id, label, default_behavior, definition_json, created_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  for (const category of pack.categories) {
    insertCategory.run(
      `${versionId}:category:${category.id}`,
      versionId,
      category.id,
      category.label,
      category.defaultBehavior ?? null,
      JSON.stringify(category),
      at,
    );
  }
  const insertRule = db.prepare(
    `INSERT OR IGNORE INTO tax_rules (
       id, pack_version_id, rule_id, label, calculation_type, rate, amount, applies_per,
       base_rule_ids, definition_json, created_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  for (const rule of pack.rules) {
    // `||` stores an empty rate, amount or unit as NULL, not as empty text. `??` replaces only a
    // missing list of base rules, so `base_rule_ids` is valid JSON in either case: '[]' when there
    // are none.
    insertRule.run(
      `${versionId}:rule:${rule.id}`,
      versionId,
      rule.id,
      rule.label,
      rule.type,
      rule.rate || null,
      rule.amount || null,
      rule.appliesPer || null,
      JSON.stringify(rule.baseRuleIds ?? []),
      JSON.stringify(rule),
      at,
    );
  }
}
