/** Downloads a pack and verifies its origin. The checklist validates its content later. */
import { sha256Hex } from '../../../platform/digest.ts';
import { assertOnlineAllowed } from '../../../platform/offline-mode.ts';
import { validateTemplateChargeRows, validateTemplateLabelsMap } from '../../../print/templates/pack-labels.ts';
import { type Fields, fieldsOf, isList, isOneOf, isRecord, isSafeInteger, parseJson } from '../../../rules/fields.ts';
import { LOCAL_PUBLISHER } from '../../../rules/tax/pack.ts';
import { PACK_COUNTRY } from '../../../rules/tax/versions.ts';
import { type CatalogEntry, isCatalogEntry, isTextMatching } from './catalog.ts';
import { type FeedOptions, fetchText } from './fetch-text.ts';
import { verifyTaxPackSignature } from './signature.ts';

/** A receipt template that arrives with a pack. */
export interface PackPrintTemplate {
  id: string;
  displayName: string;
  country: string;
  jurisdiction: string;
  /** Ascending, each once. */
  paperColumns: number[];
  renderer: Fields;
  templatePayload: Fields;
}

/**
 * For a plain pack, packJson is the downloaded text itself. For a plugin it is the inner pack
 * serialised again, which the signature does not cover directly.
 */
interface Artifact {
  pack: Fields;
  /** The text to store. */
  packJson: string;
  printTemplates: PackPrintTemplate[];
}

export interface VerifiedDownload extends Artifact {
  entry: CatalogEntry;
  /** The signed text, as it was downloaded. */
  artifactJson: string;
  signature: string;
}

const FEATURE = 'Tax pack download';
const MAX_PACK_BYTES = 2_000_000;
const MAX_SIGNATURE_BYTES = 4096;
const TEMPLATE_FORMAT = 'escpos-line-template-v1';
/**
 * Kept ascending, because the normalised widths of a template take their order from this list.
 */
const PAPER_COLUMNS = [32, 36, 40, 42, 44, 48] as const;
/**
 * The pack repeats these fields from its catalogue entry, and each must be strictly equal there.
 */
const IDENTITY = ['id', 'version', 'publisher', 'country', 'jurisdiction', 'publishedAt', 'minMirelVersion'] as const;

function invalidTemplate(): Error {
  return new Error('Tax pack plugin artifact contains an invalid print template');
}

/**
 * Builds a new object from checked values, so unknown top-level fields of the template are
 * dropped, while renderer and payload are kept whole.
 */
function normalizePluginPrintTemplate(value: unknown): PackPrintTemplate {
  const { id, displayName, country, jurisdiction, paperColumns, ...template } = fieldsOf(value);
  const renderer = fieldsOf(template.renderer);
  // The layout may come under either name, with templatePayload preferred. The result carries it
  // as templatePayload in both cases.
  const payload = fieldsOf(template.templatePayload ?? template.payload);
  validateTemplateLabelsMap(payload.labels);
  if (payload.format !== TEMPLATE_FORMAT) throw invalidTemplate();
  validateTemplateChargeRows(fieldsOf(payload.totals).chargeRows);

  // A template may claim only widths for which its payload has a profile. With profiles for 32 and
  // 48, the claim [48, 32] passes and [48, 42] fails, although 42 is a known width.
  const profiled = isList(payload.widthProfiles) ? payload.widthProfiles.map((each) => fieldsOf(each).columns) : [];
  const valid =
    isTextMatching(/^[a-z0-9][a-z0-9._-]*$/, id) &&
    isTextMatching(/\S/, displayName) &&
    isTextMatching(PACK_COUNTRY, country) &&
    isTextMatching(/./s, jurisdiction) &&
    isList(paperColumns) &&
    paperColumns.length > 0 &&
    paperColumns.every((columns) => isOneOf(PAPER_COLUMNS, columns) && profiled.includes(columns)) &&
    typeof renderer.id === 'string' &&
    isSafeInteger(renderer.version) &&
    renderer.version > 0;
  if (!valid) throw invalidTemplate();
  // Filtering the fixed list instead of the given one sorts the widths and removes repeats: [48,
  // 32, 48] becomes [32, 48].
  const widths = PAPER_COLUMNS.filter((columns) => paperColumns.includes(columns));
  return { id, displayName, country, jurisdiction, paperColumns: widths, renderer, templatePayload: payload };
}

/** An artifact is a plain pack, or a plugin that carries print templates beside one. */
function parseSignedArtifact(text: string): Artifact {
  const artifact = parseJson(text);
  if (!isRecord(artifact)) throw new Error('Tax pack JSON is invalid');
  // Anything without this type counts as a plain pack, and its text is kept character for
  // character.
  if (artifact.artifactType !== 'country-tax-pack-plugin')
    return { pack: artifact, packJson: text, printTemplates: [] };

  const pack = artifact.taxPack;
  const templates = artifact.printTemplates ?? [];
  if (artifact.schemaVersion !== 1 || !isRecord(pack)) throw new Error('Tax pack plugin artifact is invalid');
  if (!isList(templates)) throw invalidTemplate();
  // Serialising can change spacing, so this text may differ from the signed one. installDownload
  // compares the two to decide whether the signed text must be stored as well.
  return { pack, packJson: JSON.stringify(pack), printTemplates: templates.map(normalizePluginPrintTemplate) };
}

/**
 * Checks run from the outside in: entry, digest, signature, then structure and identity. The text
 * is parsed only after digest and signature have both matched.
 */
export async function downloadAndVerifyTaxPack(entry: CatalogEntry, options: FeedOptions): Promise<VerifiedDownload> {
  assertOnlineAllowed(FEATURE);
  if (!isCatalogEntry(entry)) throw new Error('Tax pack catalog entry is invalid');
  // Both files are fetched side by side, and the failure of either one rejects the whole download.
  const [artifactJson, signature] = await Promise.all([
    fetchText(entry.downloadUrl, { feature: FEATURE, maxBytes: MAX_PACK_BYTES }, options),
    fetchText(entry.signatureUrl, { feature: FEATURE, maxBytes: MAX_SIGNATURE_BYTES, accept: 'text/plain' }, options),
  ]);
  // Asked again because offline mode may have been switched on while the requests were running.
  assertOnlineAllowed(FEATURE);

  if (sha256Hex(artifactJson) !== entry.digest) throw new Error('Tax pack digest does not match the catalog');
  if (!verifyTaxPackSignature(artifactJson, signature, options.publicKey)) {
    throw new Error('Tax pack signature verification failed');
  }
  const artifact = parseSignedArtifact(artifactJson);
  // A valid signature shows who signed the text, not which pack it is. This comparison keeps a
  // correctly signed pack of another version or country from passing as the chosen entry.
  if (IDENTITY.some((field) => artifact.pack[field] !== entry[field])) {
    throw new Error('Tax pack identity does not match the signed catalog entry');
  }
  // This publisher marks packs built in the store. Reinstalling and saving a manual configuration
  // both tell packs apart by it, so a downloaded pack must not carry it.
  if (entry.publisher === LOCAL_PUBLISHER) {
    throw new Error('Local tax packs cannot be installed from the public catalog');
  }
  return { ...artifact, entry, artifactJson, signature: signature.trim() };
}
