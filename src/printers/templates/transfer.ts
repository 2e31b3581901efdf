/*
 * Moves templates between shops as JSON transfer files. Export checks the stored row and wraps its
 * payload in an envelope; import unwraps and checks such a file, then hands the payload to the
 * store as a new template. Both directions apply the same size limit, and the checksum in the
 * envelope ties the payload to what was exported.
 */
import type { MerchantPrintTemplateRow } from '../../db/rows/configuration.ts';
import { sha256Hex } from '../../platform/digest.ts';
import {
  MAX_MERCHANT_TEMPLATE_ENVELOPE_BYTES,
  validateMerchantTemplateEnvelope,
  writeMerchantTemplateEnvelope,
} from '../../print/templates/envelope.ts';
import { exportFileName, sanitizeClientFileName } from '../../print/templates/file-names.ts';
import {
  serializeMerchantTemplatePayload,
  validateMerchantTemplate,
  validateMerchantTemplateText,
} from '../../print/templates/merchant-template.ts';
import { parseJsonText, sizeExcess } from '../../print/templates/validation.ts';
import type { Fields } from '../../rules/fields.ts';
import { MerchantTemplateError, requireValid } from './refusals.ts';
import { createMerchantPrintTemplate, requireMerchantPrintTemplate, verifyChecksum } from './store.ts';

export function exportMerchantPrintTemplateFile(id: string): { fileName: string; json: string } {
  const row = requireMerchantPrintTemplate(id);
  if (row.status === 'draft') throw new MerchantTemplateError('Only active or archived templates can be exported', 409);
  // The checksum shows that the stored text is unchanged; the validation after it shows that this
  // text still meets the current rules. Either failure stops the export with 409.
  verifyChecksum(row);
  const payload = validateMerchantTemplateText(row.payload_json);
  if (!payload.ok) throw new MerchantTemplateError(`Invalid stored payload for template ${id}`, 409, payload.errors);

  const json = writeMerchantTemplateEnvelope(payload.value, row, new Date());
  // Measured on the finished envelope, since an import measures the whole file and would refuse a
  // larger one.
  requireWithinSizeLimit(json, 'Exported transfer file');
  return { fileName: exportFileName(row.name), json };
}

/** An import is always a new draft: it activates nothing and overwrites nothing. */
export function importMerchantPrintTemplateFile(input: Fields, userId: string | null): MerchantPrintTemplateRow {
  const { file, name, fileName } = input;
  if (typeof file !== 'string' || file === '') throw new MerchantTemplateError('A template transfer file is required');
  const { payload, sourceName = 'Imported template' } = readTransferFile(file);
  // Null and an empty string count as no name, so the name from the file is used, or "Imported
  // template" if it has none. A name of spaces counts as given and is left to the store's name
  // check.
  const isNamed = name !== undefined && name !== null && name !== '';
  // The digest of the whole file stands in for a template id: importing one file twice gives two
  // rows with different ids but the same `templateId` here.
  const derivedFrom = {
    type: 'offline-import',
    templateId: sha256Hex(file),
    fileName: sanitizeClientFileName(fileName),
  };
  return createMerchantPrintTemplate(
    { name: isNamed ? name : sourceName, payload, origin: 'imported', derivedFrom },
    userId,
  );
}

function readTransferFile(file: string): { payload: string; sourceName?: string } {
  // Checked before parsing, so an oversized file is turned away without building its objects.
  requireWithinSizeLimit(file, 'Transfer file');
  const parsed = parseJsonText(file);
  if (!parsed.ok) throw new MerchantTemplateError(`Transfer file is not valid JSON: ${parsed.errors[0]}`);
  const envelope = requireValid(validateMerchantTemplateEnvelope(parsed.value), 'Invalid template transfer file');
  const template = requireValid(validateMerchantTemplate(envelope.payload), 'Invalid template payload');

  const payload = serializeMerchantTemplatePayload(template);
  // The hash is taken over the canonical payload, not the file's own text, so re-indenting a file
  // does no harm while a changed value is refused. Lowercasing lets a checksum written as "AB12"
  // match "ab12".
  if (sha256Hex(payload) !== envelope.claimedChecksum.toLowerCase()) {
    throw new MerchantTemplateError('Checksum mismatch: the transfer file was modified or corrupted after export', 409);
  }
  return { payload, sourceName: envelope.origin?.sourceName };
}

function requireWithinSizeLimit(file: string, subject: string): void {
  // `excess` is the wording that completes the message, and is empty or missing when the text
  // fits.
  const excess = sizeExcess(file, MAX_MERCHANT_TEMPLATE_ENVELOPE_BYTES);
  if (excess) throw new MerchantTemplateError(`${subject} ${excess}`, 413);
}
