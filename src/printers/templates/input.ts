/*
 * Checks the fields of a template before they are stored and brings them into one form. Each
 * exported function takes an unknown value and either returns a typed one or throws a
 * `MerchantTemplateError`. They share no state and read no database, so a reference to a source
 * template is checked for its shape, not for its existence.
 */
import { MAX_FILE_NAME_LENGTH } from '../../print/templates/file-names.ts';
import {
  serializeMerchantTemplatePayload,
  validateMerchantTemplateText,
} from '../../print/templates/merchant-template.ts';
import { isNone, isOneOf, isRecord, parseJson, trimmedText } from '../../rules/fields.ts';
import { MerchantTemplateError, requireValid } from './refusals.ts';

const MAX_NAME_LENGTH = 100;
const ORIGINS = ['created', 'imported', 'cloned'] as const;
const SOURCE_TYPES = ['compliance-pack-template', 'merchant-template', 'offline-import'] as const;

/** Names where a template came from, for its owner to see. It is never looked up and grants nothing. */
interface Provenance {
  readonly type: (typeof SOURCE_TYPES)[number];
  readonly templateId: string;
  readonly fileName?: string;
}

export function validateName(value: unknown): string {
  const name = trimmedText(value);
  if (!name) throw new MerchantTemplateError('Template name is required');
  // The length is that of the trimmed name in UTF-16 units: 100 passes, 101 is refused, and most
  // emoji count as two or more.
  if (name.length > MAX_NAME_LENGTH) {
    throw new MerchantTemplateError(`Template name must be at most ${MAX_NAME_LENGTH} characters`);
  }
  return name;
}

/** The canonical text of a payload that came as a value or as JSON text. */
export function normalizePayload(payload: unknown): string {
  // A value is first turned into JSON text so that both kinds of input pass through the same
  // validator.
  const result = validateMerchantTemplateText(typeof payload === 'string' ? payload : jsonTextOf(payload));
  return serializeMerchantTemplatePayload(requireValid(result, 'Invalid template payload'));
}

function jsonTextOf(value: unknown): string {
  try {
    // `JSON.stringify` gives undefined for undefined or a function; the empty string keeps the
    // result a string for the validator.
    return JSON.stringify(value) ?? '';
  } catch {
    // Circular references and BigInt values end here, as a refusal instead of a bare TypeError.
    throw new MerchantTemplateError('payload must be a JSON object');
  }
}

export function validateOrigin(value: unknown): (typeof ORIGINS)[number] {
  // Null and a missing value both mean "created"; an empty string does not and is refused.
  const origin = value ?? 'created';
  if (!isOneOf(ORIGINS, origin)) throw new MerchantTemplateError(`origin must be one of: ${ORIGINS.join(', ')}`);
  return origin;
}

export function parseDerivedFrom(value: unknown): Provenance | null {
  if (isNone(value)) return null;
  const reference = typeof value === 'string' ? parseJson(value) : value;
  if (!isRecord(reference)) throw new MerchantTemplateError('derivedFrom must be an object with type and templateId');

  // Just these three fields are taken over, so extra keys in the reference are not stored.
  const { type, templateId, fileName } = reference;
  if (!isOneOf(SOURCE_TYPES, type)) {
    throw new MerchantTemplateError(
      'derivedFrom.type must be "compliance-pack-template", "merchant-template", or "offline-import"',
    );
  }
  if (typeof templateId !== 'string' || templateId === '') {
    throw new MerchantTemplateError('derivedFrom.templateId must be a non-empty string');
  }
  // A missing file name leaves the key out altogether. Null is not missing: it goes on to the
  // checks below and is refused.
  if (fileName === undefined) return { type, templateId };
  if (type !== 'offline-import') {
    throw new MerchantTemplateError('derivedFrom.fileName is only valid for offline-import sources');
  }
  if (typeof fileName !== 'string' || fileName === '' || fileName.length > MAX_FILE_NAME_LENGTH) {
    throw new MerchantTemplateError(
      `derivedFrom.fileName must be a non-empty string of at most ${MAX_FILE_NAME_LENGTH} characters`,
    );
  }
  return { type, templateId, fileName };
}
