/** A template that cannot be read counts as absent, so that the receipt still prints in a built-in layout. */
import type { InstalledPrintTemplateRow, MerchantPrintTemplateRow } from '../../db/rows/configuration.ts';
import { sql } from '../../db/sql.ts';
import { unlessUnreadable } from '../../rules/errors.ts';

/** The register serves one shop, and every template of its own belongs to it. */
export const LOCAL_BUSINESS_ID = 'local';

const MERCHANT_TEMPLATES = 'SELECT * FROM merchant_print_templates WHERE business_id = ?';

const USABLE_PACK_TEMPLATES = `
  SELECT t.* FROM installed_print_templates t
  JOIN country_pack_versions v ON v.id = t.pack_version_id
  JOIN country_packs p ON p.id = t.pack_id
  WHERE v.status NOT IN ('revoked', 'incompatible') AND p.status IN ('active', 'installed')`;

export function listMerchantPrintTemplates(): MerchantPrintTemplateRow[] {
  const query = `${MERCHANT_TEMPLATES} ORDER BY updated_at DESC, id`;
  return unlessUnreadable(() => sql<MerchantPrintTemplateRow>(query).all(LOCAL_BUSINESS_ID)) ?? [];
}

export function loadMerchantPrintTemplateRow(id: string): MerchantPrintTemplateRow | null {
  const query = `${MERCHANT_TEMPLATES} AND id = ?`;
  return unlessUnreadable(() => sql<MerchantPrintTemplateRow>(query).get(LOCAL_BUSINESS_ID, id)) ?? null;
}

export function loadActiveMerchantPrintTemplate(id: string): MerchantPrintTemplateRow | null {
  const row = loadMerchantPrintTemplateRow(id);
  return row?.status === 'active' ? row : null;
}

/** The templates of country packs that may be used now. */
export function listInstalledPrintTemplates(): InstalledPrintTemplateRow[] {
  const query = `${USABLE_PACK_TEMPLATES} ORDER BY t.country, t.display_name, t.template_id`;
  return unlessUnreadable(() => sql<InstalledPrintTemplateRow>(query).all()) ?? [];
}

export function loadInstalledPrintTemplate(templateId: string): InstalledPrintTemplateRow | null {
  const query = `${USABLE_PACK_TEMPLATES} AND t.template_id = ?`;
  return unlessUnreadable(() => sql<InstalledPrintTemplateRow>(query).get(templateId)) ?? null;
}
