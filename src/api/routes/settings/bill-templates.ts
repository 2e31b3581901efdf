import { listInstalledPrintTemplates, listMerchantPrintTemplates } from '../../../printers/templates/lookups.ts';
import { CORE_BILL_TEMPLATES } from '../../../printers/templates/selection.ts';
import { isList, parseJson, toText } from '../../../rules/fields.ts';

/** The column counts among a template's paper widths, which are named like "cols-42". */
function paperColumns(widthsJson: string): number[] {
  const widths = parseJson(widthsJson);
  return (isList(widths) ? widths : []).flatMap((width) => /^cols-(\d+)$/.exec(toText(width))?.[1] ?? []).map(Number);
}

/** Every bill template the settings screen can offer: built in, from a country pack, or the merchant's own. */
export function billTemplateCatalogue() {
  return {
    core: CORE_BILL_TEMPLATES,
    plugins: listInstalledPrintTemplates().map((template) => ({
      id: template.template_id,
      displayName: template.display_name,
      country: template.country,
      jurisdiction: template.jurisdiction,
      paperColumns: paperColumns(template.paper_widths_json),
      status: template.status,
      packId: template.pack_id,
      packVersionId: template.pack_version_id,
    })),
    merchant: listMerchantPrintTemplates().map((template) => ({
      id: template.id,
      displayName: template.name,
      origin: template.origin,
      derivedFrom: template.derived_from ? JSON.parse(template.derived_from) : null,
      documentType: template.document_type,
      schemaVersion: template.schema_version,
      status: template.status,
      updatedAt: template.updated_at,
    })),
  };
}
