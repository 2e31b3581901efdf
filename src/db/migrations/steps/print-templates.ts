/*
 * Creates the table of merchant receipt templates and performs two data changes. One turns the
 * bill_template setting into a JSON identity; the other rewrites stored payloads in the form the
 * serializer produces. Both leave alone what they cannot interpret. The checksum is the SHA-256
 * hex of payload_json, so the two columns have to be written together.
 */
import type { Database } from 'better-sqlite3';
import { sha256Hex } from '../../../platform/digest.ts';
import {
  serializeMerchantTemplatePayload,
  validateMerchantTemplateText,
} from '../../../print/templates/merchant-template.ts';
import { overwriteSetting, readSetting } from '../setting-edits.ts';
import { stepLog } from '../step-log.ts';

/**
 * document_type accepts only 'receipt', so storing another kind means changing this constraint
 * first. previous_payload_json may be null, and the checksum does not cover it.
 */
export const MERCHANT_PRINT_TEMPLATES = `
  CREATE TABLE IF NOT EXISTS merchant_print_templates (
    id TEXT PRIMARY KEY,
    business_id TEXT NOT NULL DEFAULT 'local',
    name TEXT NOT NULL,
    origin TEXT NOT NULL DEFAULT 'created' CHECK (origin IN ('created', 'imported', 'cloned')),
    derived_from TEXT,
    document_type TEXT NOT NULL DEFAULT 'receipt' CHECK (document_type IN ('receipt')),
    schema_version INTEGER NOT NULL DEFAULT 1 CHECK (schema_version >= 1),
    payload_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'active', 'archived')),
    previous_payload_json TEXT,
    checksum TEXT NOT NULL DEFAULT '',
    created_by TEXT,
    updated_by TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_merchant_print_templates_business_status
    ON merchant_print_templates (business_id, status);
`;

/** Turns the chosen receipt template from a bare name into an identity that says where the template comes from. */
export function qualifyBillTemplate(db: Database): void {
  // A missing or blank setting is left alone. Text in braces is taken as already converted, which
  // makes a second run harmless.
  const name = readSetting(db, 'bill_template')?.trim() ?? '';
  if (name === '' || (name.startsWith('{') && name.endsWith('}'))) return;
  // Core names match in any case, so ' Classic ' becomes source 'core' with id 'classic'. They are
  // tested before the installed packs, so a pack with the same name is not picked. The pack lookup
  // uses the name as written, and a name found in neither place stays as it is.
  const coreId = name.toLowerCase();
  if (coreId === 'classic' || coreId === 'compact') {
    overwriteSetting(db, 'bill_template', JSON.stringify({ source: 'core', id: coreId }));
  } else if (db.prepare('SELECT 1 FROM installed_print_templates WHERE template_id = ?').get(name)) {
    overwriteSetting(db, 'bill_template', JSON.stringify({ source: 'pack', id: name }));
  }
}

interface StoredTemplate {
  id: string;
  payload_json: string;
  previous_payload_json: string | null;
  checksum: string;
}

/**
 * Only rows whose text changes are written, and updated_at is not touched. A row with a wrong
 * checksum or an invalid payload is skipped whole, its previous payload included.
 */
export function canonicalizeMerchantTemplates(db: Database): void {
  const templates = db
    .prepare<[], StoredTemplate>(
      'SELECT id, payload_json, previous_payload_json, checksum FROM merchant_print_templates',
    )
    .all();
  const store = db.prepare(
    'UPDATE merchant_print_templates SET payload_json = ?, previous_payload_json = ?, checksum = ? WHERE id = ?',
  );
  let written = 0;
  for (const { id, payload_json, previous_payload_json, checksum } of templates) {
    // A payload that fails its old checksum must never get a new, valid one.
    const payload = sha256Hex(payload_json) === checksum ? canonicalText(payload_json) : undefined;
    if (payload === undefined) continue;
    // A null previous payload stays null, and one that fails validation keeps its old text, so it
    // cannot block the update of the current payload.
    const previous = previous_payload_json && (canonicalText(previous_payload_json) ?? previous_payload_json);
    if (payload === payload_json && previous === previous_payload_json) continue;
    // The checksum is taken over the exact string being stored; hashing the old text would make
    // the row fail its next check.
    store.run(payload, previous, sha256Hex(payload), id);
    written++;
  }
  stepLog.info(
    `[MIGRATION v73] normalized ${written} merchant template payload(s); ` +
      `${templates.length - written} already canonical or left untouched`,
  );
}

/**
 * Undefined means the text failed validation. The caller skips the row for a current payload but
 * falls back to the old text for a previous one.
 */
function canonicalText(text: string): string | undefined {
  const result = validateMerchantTemplateText(text);
  return result.ok ? serializeMerchantTemplatePayload(result.value) : undefined;
}
