/*
 * Creates, edits and moves the shop's own print templates through their states, and hands them out
 * for the API. Changes follow one path: load the row, refuse it if its state forbids the step,
 * write, then read the row back. Payload text and checksum are written as a pair, and activation
 * and rollback compare them before they go on. An active template that is edited also keeps its
 * replaced payload, which a rollback uses up.
 */
import { randomUUID } from 'node:crypto';
import type { MerchantPrintTemplateRow } from '../../db/rows/configuration.ts';
import { insertRow, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sha256Hex } from '../../platform/digest.ts';
import {
  MERCHANT_TEMPLATE_SCHEMA_VERSION,
  serializeMerchantTemplatePayload,
  validateMerchantTemplateText,
} from '../../print/templates/merchant-template.ts';
import { type Fields, parseJson } from '../../rules/fields.ts';
import { normalizePayload, parseDerivedFrom, validateName, validateOrigin } from './input.ts';
import { LOCAL_BUSINESS_ID, loadMerchantPrintTemplateRow } from './lookups.ts';
import { MerchantTemplateError, requireValid } from './refusals.ts';

// A template goes from draft to active to archived, and never back. No row is ever deleted.

type Row = MerchantPrintTemplateRow;

const TABLE = 'merchant_print_templates';

/**
 * The input is checked in full before the insert, so a refused template leaves no row behind. The
 * new row starts as a draft with no rollback payload.
 */
export function createMerchantPrintTemplate(input: Fields, userId: string | null): Row {
  const name = validateName(input.name);
  const payload = normalizePayload(input.payload);
  const origin = validateOrigin(input.origin);
  const derivedFrom = parseDerivedFrom(input.derivedFrom);
  // A clone must name its source; for the other origins the reference is optional.
  if (origin === 'cloned' && !derivedFrom) {
    throw new MerchantTemplateError('cloned templates require a derivedFrom reference');
  }
  const id = randomUUID();
  // Taken once, so that `created_at` and `updated_at` are equal on a new row.
  const timestamp = now();
  insertRow<Row>(TABLE, {
    id,
    business_id: LOCAL_BUSINESS_ID,
    name,
    origin,
    derived_from: derivedFrom && JSON.stringify(derivedFrom),
    document_type: 'receipt',
    schema_version: MERCHANT_TEMPLATE_SCHEMA_VERSION,
    ...payloadColumns(payload),
    status: 'draft',
    created_by: userId,
    updated_by: userId,
    created_at: timestamp,
    updated_at: timestamp,
  });
  return requireMerchantPrintTemplate(id);
}

/** Changing the payload of an active template keeps the payload that it had as its one rollback point. */
export function updateMerchantPrintTemplate(id: string, input: Fields, userId: string | null): Row {
  const row = requireUnarchived(id, 'Archived templates cannot be edited');
  const name = input.name === undefined ? row.name : validateName(input.name);
  // An omitted payload keeps the stored text, so a request can rename a template without sending
  // its layout.
  const payload = input.payload === undefined ? row.payload_json : normalizePayload(input.payload);
  // A payload that is sent has been normalized, so the same content with other spacing equals the
  // stored canonical text and does not use up the rollback point.
  const changesLivePayload = row.status === 'active' && payload !== row.payload_json;
  // If an active template goes from payload A to B, A is kept; on going to C, B is kept and A is
  // lost. Renaming it or editing a draft leaves the column as it was.
  const previous = changesLivePayload ? row.payload_json : row.previous_payload_json;
  return save(id, { name, ...payloadColumns(payload), previous_payload_json: previous }, userId);
}

/** Several templates may be active: the `bill_template` setting says which one prints. */
export function activateMerchantPrintTemplate(id: string, userId: string | null): Row {
  // Activating a template that is already active is allowed and just renews `updated_by` and
  // `updated_at`.
  verifyChecksum(requireUnarchived(id, 'Archived templates cannot be activated'));
  return save(id, { status: 'active' }, userId);
}

export function archiveMerchantPrintTemplate(id: string, userId: string | null): Row {
  requireUnarchived(id, 'Template is already archived');
  return save(id, { status: 'archived' }, userId);
}

/** There is no redo: the payload that is replaced is gone. */
export function rollbackMerchantPrintTemplate(id: string, userId: string | null): Row {
  const row = requireUnarchived(id, 'Archived templates cannot be rolled back');
  if (!row.previous_payload_json) throw new MerchantTemplateError('No previous payload to roll back to', 409);
  // The checksum covers the current payload alone. The older one is therefore validated again
  // below, under today's rules, which may have become stricter since it was stored.
  verifyChecksum(row);
  const previous = validateMerchantTemplateText(row.previous_payload_json);
  const payload = requireValid(previous, 'Previous payload fails current validation', 409);
  const columns = payloadColumns(serializeMerchantTemplatePayload(payload));
  // The rollback point is cleared in the same update that restores it, so a second rollback in a
  // row is refused with 409. The status stays as it is.
  return save(id, { ...columns, previous_payload_json: null }, userId);
}

/** A template as the API shows it. The payload is read on its own. */
export function publicTemplate(row: Row) {
  return {
    id: row.id,
    name: row.name,
    origin: row.origin,
    derivedFrom: parseJson(row.derived_from) ?? null,
    documentType: row.document_type,
    schemaVersion: row.schema_version,
    status: row.status,
    hasPreviousPayload: Boolean(row.previous_payload_json),
    checksum: row.checksum,
    createdBy: row.created_by,
    updatedBy: row.updated_by,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

export function getMerchantPrintTemplatePayload(id: string) {
  const row = requireMerchantPrintTemplate(id);
  // The checksum returned beside the payload belongs to the stored text, so hashing the parsed
  // object after writing it out differently may give another value.
  const payload: unknown = JSON.parse(row.payload_json);
  return { id: row.id, schemaVersion: row.schema_version, checksum: row.checksum, payload };
}

export function requireMerchantPrintTemplate(id: string): Row {
  // The lookup also returns null when the table cannot be read, so a 404 here does not prove that
  // the row is absent.
  const row = loadMerchantPrintTemplateRow(id);
  if (!row) throw new MerchantTemplateError('Template not found', 404);
  return row;
}

/** Refuses a payload that was changed outside this module. */
export function verifyChecksum(row: Row): void {
  // The hash is taken over the exact stored text, so even a changed space counts as a mismatch.
  if (sha256Hex(row.payload_json) === row.checksum) return;
  throw new MerchantTemplateError(
    `Checksum mismatch for template ${row.id}: stored checksum does not match its payload`,
    409,
  );
}

function requireUnarchived(id: string, refusal: string): Row {
  const row = requireMerchantPrintTemplate(id);
  if (row.status === 'archived') throw new MerchantTemplateError(refusal, 409);
  return row;
}

/**
 * Spread these two columns together into a write; storing a payload without its new checksum would
 * make later activation, rollback and export refuse the row.
 */
function payloadColumns(payload: string): Pick<Row, 'payload_json' | 'checksum'> {
  return { payload_json: payload, checksum: sha256Hex(payload) };
}

function save(id: string, changes: Partial<Row>, userId: string | null): Row {
  // The user and time come after the changes, so a caller cannot override them.
  updateRow<Row>(TABLE, id, { ...changes, updated_by: userId, updated_at: now() });
  return requireMerchantPrintTemplate(id);
}
