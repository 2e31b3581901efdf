/** `country_packs` */
export interface CountryPackRow {
  id: string;
  publisher: string;
  country: string;
  jurisdiction: string;
  /**
   * Null while no version is active, so a lookup of the active version needs a case for that.
   */
  active_version_id: string | null;
  status: string;
  disclaimer_acknowledged_at: string | null;
  disclaimer_acknowledged_by: string | null;
  created_at: string;
  updated_at: string;
}

/** `country_pack_versions` */
export interface CountryPackVersionRow {
  id: string;
  pack_id: string;
  version: string;
  schema_version: number;
  manifest_json: string;
  pack_json: string;
  digest: string | null;
  signature: string | null;
  effective_from: string;
  effective_to: string | null;
  /**
   * Version numbers do not sort as text: "10.0.0" comes before "9.0.0". Compare them part by part,
   * as numbers.
   */
  min_mirel_version: string;
  published_at: string;
  status: string;
  created_at: string;
}

/** `tax_categories` */
export interface TaxCategoryRow {
  id: string;
  pack_version_id: string;
  /**
   * Distinct from `id`, which names the row. This one is to be read together with
   * `pack_version_id`.
   */
  category_id: string;
  label: string;
  default_behavior: string | null;
  definition_json: string;
  created_at: string;
}

/** `tax_rules` */
export interface TaxRuleRow {
  id: string;
  pack_version_id: string;
  rule_id: string;
  label: string;
  calculation_type: string;
  /**
   * Text, not a number, so it must be converted before any arithmetic: `"5" + 1` gives "51".
   */
  rate: string | null;
  amount: string | null;
  applies_per: string | null;
  /** JSON text. */
  base_rule_ids: string | null;
  definition_json: string;
  created_at: string;
}

/** `tax_overrides` */
export interface TaxOverrideRow {
  id: string;
  pack_version_id: string;
  entity_type: string;
  entity_id: string | null;
  field_name: string;
  /**
   * JSON text, so a string value carries its own quotes. Parse it before comparing it with a plain
   * string.
   */
  value_json: string;
  created_by_user_id: string | null;
  created_at: string;
  updated_at: string;
}

/** `tax_config_audit` */
export interface TaxConfigAuditRow {
  id: number;
  action: string;
  pack_id: string | null;
  pack_version_id: string | null;
  override_id: string | null;
  actor_user_id: string | null;
  details_json: string | null;
  created_at: string;
}
