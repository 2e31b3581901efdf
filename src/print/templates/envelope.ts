/*
 * Writes a template with its source details as JSON text, and checks such a file after it has been
 * parsed. Checking runs through a generator of messages: `isEnvelope` asks it for the first
 * message only, and a refused file has it run again in full to collect the list. Acceptance covers
 * the wrapper alone. The caller still has to validate `payload` and compare `claimedChecksum` with
 * the digest of that payload.
 */
import { isValidBusinessDate } from '../../rules/business-date.ts';
import { isRecord } from '../../rules/fields.ts';
import type { MerchantTemplatePayload } from './merchant-template.ts';
import { quoted, unknownFields, type Validation } from './validation.ts';

// The file that carries one template from shop to shop. Shops already have such files, so its rules must not change.

const MERCHANT_TEMPLATE_EXPORT_FORMAT = 'harbrin-merchant-template';
const MERCHANT_TEMPLATE_EXPORT_SCHEMA_VERSION = 1;
/**
 * 262,144 bytes. The functions here do not measure the file, so a caller applies this limit to the
 * text before parsing.
 */
export const MAX_MERCHANT_TEMPLATE_ENVELOPE_BYTES = 256 * 1024;

/**
 * Error messages list the allowed names in this order.
 */
const ENVELOPE_FIELDS = ['format', 'schemaVersion', 'exportedAt', 'appVersion', 'origin', 'checksum', 'template'];
const ORIGIN_FIELDS = ['sourceTemplateId', 'sourceName', 'sourceChecksum'] as const;

/** Information only: the checksum does not cover it. */
type TemplateOrigin = Readonly<Partial<Record<(typeof ORIGIN_FIELDS)[number], string>>>;

interface MerchantTemplateEnvelope {
  readonly format: typeof MERCHANT_TEMPLATE_EXPORT_FORMAT;
  readonly schemaVersion: typeof MERCHANT_TEMPLATE_EXPORT_SCHEMA_VERSION;
  readonly exportedAt: string;
  readonly appVersion?: string;
  readonly origin?: TemplateOrigin;
  readonly checksum: string;
  readonly template: object;
}

/**
 * Renames `checksum` and `template` so that callers cannot mistake them for verified data.
 */
interface ParsedEnvelope {
  readonly exportedAt: string;
  readonly appVersion?: string;
  readonly origin?: TemplateOrigin;
  /** As written: only its shape has been checked. */
  readonly claimedChecksum: string;
  /** Not yet validated as a payload. */
  readonly payload: object;
}

/**
 * Expects a template that has already been validated and the checksum stored with it; neither is
 * checked again. An invalid `exportedAt` makes `toISOString` throw.
 */
export function writeMerchantTemplateEnvelope(
  template: MerchantTemplatePayload,
  source: { readonly id: string; readonly name: string; readonly checksum: string },
  exportedAt: Date,
): string {
  const envelope: MerchantTemplateEnvelope = {
    format: MERCHANT_TEMPLATE_EXPORT_FORMAT,
    schemaVersion: MERCHANT_TEMPLATE_EXPORT_SCHEMA_VERSION,
    exportedAt: exportedAt.toISOString(),
    origin: { sourceTemplateId: source.id, sourceName: source.name, sourceChecksum: source.checksum },
    checksum: source.checksum,
    template,
  };
  return JSON.stringify(envelope, null, 2);
}

export function validateMerchantTemplateEnvelope(value: unknown): Validation<ParsedEnvelope> {
  if (!isEnvelope(value)) return { ok: false, errors: [...envelopeErrors(value)] };
  // The format and version are dropped once checked; `information` keeps the export time, app
  // version and origin.
  const { format, schemaVersion, checksum, template, ...information } = value;
  return { ok: true, value: { ...information, claimedChecksum: checksum, payload: template } };
}

function isEnvelope(value: unknown): value is MerchantTemplateEnvelope {
  // A generator that is done at the first step had no message to give, which is what makes the
  // type guard true.
  return envelopeErrors(value).next().done === true;
}

/**
 * Messages come in the order of these checks, whatever the key order in the file. After a
 * non-object there is nothing left to inspect, so `return yield` gives that one message and ends.
 */
function* envelopeErrors(file: unknown): Generator<string> {
  if (!isRecord(file)) return yield 'transfer file must be a single JSON object';
  yield* unknownFields('root', file, ENVELOPE_FIELDS);
  if (file.format !== MERCHANT_TEMPLATE_EXPORT_FORMAT) {
    yield `root.format: expected "${MERCHANT_TEMPLATE_EXPORT_FORMAT}", got ${quoted(file.format)}`;
  }
  if (file.schemaVersion !== MERCHANT_TEMPLATE_EXPORT_SCHEMA_VERSION) {
    yield `root.schemaVersion: unsupported transfer-file version ${quoted(file.schemaVersion)}; this build supports major version 1 only`;
  }
  if (!isIso8601DateTime(file.exportedAt)) yield 'root.exportedAt: expected an ISO-8601 date-time string';
  if (!isOptionalText(file.appVersion)) yield 'root.appVersion: expected a string';
  // Upper-case and lower-case digits are both accepted and kept as written, so a comparison has to
  // allow for the case.
  if (typeof file.checksum !== 'string' || !/^[0-9a-f]{64}$/i.test(file.checksum)) {
    yield 'root.checksum: expected a sha256 hex digest of the template payload';
  }
  if (!isRecord(file.template)) yield 'root.template: expected the merchant template payload as a JSON object';
  // An absent origin is fine, but `null` goes on to `originErrors` and is refused.
  if (file.origin !== undefined) yield* originErrors(file.origin);
}

function* originErrors(origin: unknown): Generator<string> {
  if (!isRecord(origin)) return yield 'root.origin: expected an object with informational source metadata';
  yield* unknownFields('root.origin', origin, ORIGIN_FIELDS);
  for (const key of ORIGIN_FIELDS) {
    if (!isOptionalText(origin[key])) yield `root.origin.${key}: expected a string`;
  }
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || typeof value === 'string';
}

/**
 * Seconds stop at 59, and a zone is required: `Z` or an offset with a colon. The group captures
 * the date alone, because the pattern lets through months such as 13.
 */
const DATE_TIME = /^(\d{4}-\d\d-\d\d)T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;

function isIso8601DateTime(value: unknown): boolean {
  // Without a match the date passed on is `undefined`, which must count as invalid. 1900-02-29
  // matches the pattern and is refused by the calendar check.
  return typeof value === 'string' && isValidBusinessDate(DATE_TIME.exec(value)?.[1]);
}
