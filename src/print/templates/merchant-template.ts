/*
 * Defines the template payload, validates it from a value or from text, and writes its canonical
 * text. Text goes through a size check and JSON parsing before it meets the same rules as a value.
 * Those rules are nested generators, from payload to entry to labels, that yield messages in a
 * fixed order; a value is valid when they yield none. Serializing does not validate, so it expects
 * a payload that has already passed.
 */
import { isOneOf, isRecord } from '../../rules/fields.ts';
import { BILL_BLOCK_KINDS, type BillBlockKind } from '../documents/bill-document.ts';
import { hasPrinterToken } from './printer-tokens.ts';
import { parseJsonText, quoted, sizeExcess, unknownFields, type Validation } from './validation.ts';

// A shop's own arrangement of its receipt: which blocks print, in which order, under which labels. Stored templates
// and transfer files are hashed over the canonical text, so neither the format nor that text may ever change.

const MERCHANT_TEMPLATE_FORMAT = 'harbrin-merchant-print-template';
export const MERCHANT_TEMPLATE_SCHEMA_VERSION = 1;
const MERCHANT_TEMPLATE_DOCUMENT_TYPES = ['receipt'] as const;
/**
 * 262,144, counted in bytes rather than characters; a text of exactly this size is accepted.
 */
const MAX_MERCHANT_TEMPLATE_PAYLOAD_BYTES = 256 * 1024;
const MERCHANT_TEMPLATE_BLOCK_KINDS = BILL_BLOCK_KINDS;

/** The labels that a template may replace in each kind of block. */
const MERCHANT_TEMPLATE_LABEL_FIELDS = {
  'business-header': [],
  customer: [],
  'document-meta': ['title', 'invoiceNumber'],
  'item-table': ['item', 'quantity', 'amount', 'note'],
  totals: ['subtotal', 'discount', 'tax', 'grandTotal', 'pointsRedeemed', 'pointsEarned', 'pointsBalance'],
  'tax-breakdown': [],
  payments: [],
  message: ['reprintBanner', 'onlineOrderBanner', 'thankYou'],
} as const satisfies Record<BillBlockKind, readonly string[]>;

/**
 * The union of the slots of all kinds; the empty lists add nothing to it.
 */
type LabelSlot = (typeof MERCHANT_TEMPLATE_LABEL_FIELDS)[BillBlockKind][number];

/**
 * Does not tie a slot to its block: `tax` under `item-table` satisfies the compiler, and
 * `labelErrors` is what refuses it.
 */
export type TemplateLabels = Readonly<Partial<Record<LabelSlot, string>>>;

export interface MerchantTemplatePayload {
  readonly format: typeof MERCHANT_TEMPLATE_FORMAT;
  readonly documentType: (typeof MERCHANT_TEMPLATE_DOCUMENT_TYPES)[number];
  readonly schemaVersion: typeof MERCHANT_TEMPLATE_SCHEMA_VERSION;
  /** In print order. A kind that is not listed does not print. */
  readonly blocks: readonly {
    readonly kind: BillBlockKind;
    /**
     * Absent means shown. Validation does not fill it in, because an added default would change
     * the canonical text and its hash.
     */
    readonly visible?: boolean;
    readonly labels?: TemplateLabels;
  }[];
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is refused
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/**
 * An accepted value is returned as the same object, not a copy. A refused one is walked twice,
 * first up to its first error and then to the end for the full list.
 */
export function validateMerchantTemplate(value: unknown): Validation<MerchantTemplatePayload> {
  return isPayload(value) ? { ok: true, value } : { ok: false, errors: [...payloadErrors(value)] };
}

/** The size is checked first, so that an oversized text is never parsed. */
export function validateMerchantTemplateText(text: string): Validation<MerchantTemplatePayload> {
  const excess = sizeExcess(text, MAX_MERCHANT_TEMPLATE_PAYLOAD_BYTES);
  if (excess) return { ok: false, errors: [`payload ${excess}`] };
  const parsed = parseJsonText(text);
  if (!parsed.ok) return { ok: false, errors: [`payload is not valid JSON: ${parsed.errors[0]}`] };
  return validateMerchantTemplate(parsed.value);
}

/** The canonical text, the only one that is stored and hashed: keys sorted, no white space, no defaults added. */
export function serializeMerchantTemplatePayload(payload: MerchantTemplatePayload): string {
  return JSON.stringify(canonicalizeJson(payload));
}

/**
 * Arrays keep their order, since the order of blocks is the print order. Only object keys are
 * sorted, at every depth, so two payloads that differ just in key order give the same text.
 */
function canonicalizeJson(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalizeJson);
  if (!isRecord(value)) return value;
  // The default sort compares code units and does not depend on the locale, so the hash is the
  // same on any machine. The top level becomes `blocks`, `documentType`, `format`,
  // `schemaVersion`.
  const keys = Object.keys(value).sort();
  return Object.fromEntries(keys.map((key) => [key, canonicalizeJson(value[key])]));
}

function isPayload(value: unknown): value is MerchantTemplatePayload {
  // Takes a single step, so a bad payload is recognised at its first error.
  return payloadErrors(value).next().done === true;
}

/**
 * Wrong root fields do not stop the walk, so one pass reports them together with the errors in the
 * blocks. It ends early only where there is nothing to go into: no object, or no entries.
 */
function* payloadErrors(payload: unknown): Generator<string> {
  if (!isRecord(payload)) return yield 'template payload must be a JSON object';
  const { format, documentType, schemaVersion, blocks } = payload;
  yield* unknownFields('root', payload, ['format', 'documentType', 'schemaVersion', 'blocks']);
  if (format !== MERCHANT_TEMPLATE_FORMAT) {
    yield `root.format: expected "${MERCHANT_TEMPLATE_FORMAT}", got ${quoted(format)}`;
  }
  if (!isOneOf(MERCHANT_TEMPLATE_DOCUMENT_TYPES, documentType)) {
    const supported = MERCHANT_TEMPLATE_DOCUMENT_TYPES.join(', ');
    yield `root.documentType: unsupported document type ${quoted(documentType)} (supported: ${supported})`;
  }
  if (schemaVersion !== MERCHANT_TEMPLATE_SCHEMA_VERSION) {
    yield `root.schemaVersion: unsupported schema version ${quoted(schemaVersion)}; this build supports major version 1 only`;
  }
  if (!Array.isArray(blocks) || blocks.length === 0) {
    return yield 'root.blocks: expected a non-empty array of block entries';
  }
  // Shared by the entries of one walk to find repeated kinds. It is made anew for each run, so the
  // second walk does not see the kinds of the first.
  const seen = new Set<BillBlockKind>();
  for (const [index, entry] of blocks.entries()) yield* entryErrors(`blocks[${index}]`, entry, seen);
}

function* entryErrors(where: string, entry: unknown, seen: Set<BillBlockKind>): Generator<string> {
  if (!isRecord(entry)) return yield `${where}: each block entry must be a JSON object`;
  yield* unknownFields(where, entry, ['kind', 'visible', 'labels']);
  // `find` returns the known constant, which gives `kind` its narrow type without a cast.
  const kind = MERCHANT_TEMPLATE_BLOCK_KINDS.find((known) => known === entry.kind);
  if (!kind) {
    const allowed = MERCHANT_TEMPLATE_BLOCK_KINDS.join(', ');
    // Ends the entry here, because the allowed labels depend on the kind.
    return yield `${where}.kind: unknown block kind ${quoted(entry.kind)} (allowed: ${allowed})`;
  }
  // A duplicate is reported and its other fields are still checked. Without this rule the block
  // would print twice.
  if (seen.has(kind)) yield `${where}.kind: duplicate block "${kind}" — each block may appear at most once`;
  seen.add(kind);
  if (entry.visible !== undefined && typeof entry.visible !== 'boolean') yield `${where}.visible: expected a boolean`;
  // `null` is not the same as absent: it reaches `labelErrors` and is refused as a non-object.
  if (entry.labels !== undefined) yield* labelErrors(`${where}.labels`, entry.labels, kind);
}

function* labelErrors(where: string, labels: unknown, kind: BillBlockKind): Generator<string> {
  if (!isRecord(labels)) return yield `${where}: expected an object of semantic label field -> literal text`;
  // Widened to plain strings so that `includes` accepts an arbitrary key.
  const slots: readonly string[] = MERCHANT_TEMPLATE_LABEL_FIELDS[kind];
  for (const [key, literal] of Object.entries(labels)) {
    // Does not skip the text check below, so one label can give two messages.
    if (!slots.includes(key)) {
      yield `${where}: unknown label field "${key}" for block "${kind}" (allowed: ${slots.join(', ') || 'none'})`;
    }
    // The type is checked before the content, as the pattern and token tests need a string. An
    // empty string passes and blanks the label.
    if (typeof literal !== 'string') {
      yield `${where}.${key}: expected a literal string`;
    } else if (CONTROL_CHARACTER.test(literal) || hasPrinterToken(literal)) {
      yield `${where}.${key}: contains printer control characters or tokens`;
    }
  }
}
