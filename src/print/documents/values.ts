import type { PrintConceptId } from '../labels/concepts.ts';
import type { DirectionSpec, TextDirection } from '../text/direction.ts';

/** A printed label in one or two languages, never joined into one text. A literal label has `primary` alone. */
export interface SemanticLabel {
  readonly conceptId?: string;
  readonly primary: string;
  readonly secondary?: string;
}

/** A printed value with its own direction, so that a phone number stays left-to-right on right-to-left paper. */
export interface DirectionalText {
  readonly text: string;
  readonly direction: TextDirection;
}

export interface LabelledAmount {
  readonly label: SemanticLabel;
  /** Major units. */
  readonly amount: number;
}

export interface LabelledValue {
  readonly label: SemanticLabel;
  readonly value: DirectionalText;
}

export interface LabelledName {
  readonly label: SemanticLabel;
  readonly name: DirectionalText;
}

export interface Block<Kind extends string> {
  readonly kind: Kind;
  readonly direction: TextDirection;
}

export interface DocumentOf<Blocks> {
  readonly version: 1;
  readonly direction: DirectionSpec;
  /** The primary language first. */
  readonly languages: readonly string[];
  readonly blocks: Blocks;
}

/** All that a document builder reads of a print run. */
export interface LabelContext {
  /** One or two language codes, the primary first. */
  readonly languages: readonly string[];
  readonly baseDirection: TextDirection;
  readonly resolveLabel: (conceptId: PrintConceptId, language: string) => string;
}

/** The facts of a print run. What it adds to the label context is for the layouts. */
export interface PrintContext extends LabelContext {
  readonly columns: number;
  readonly locale: string;
  readonly currency: string;
  readonly currencySymbol: string;
  readonly trimDecimals: boolean;
  readonly timezone?: string;
}

/** The document's first block of that kind. */
export function getBlock<B extends Block<string>, Kind extends B['kind']>(
  document: { readonly blocks: readonly B[] },
  kind: Kind,
): Extract<B, { kind: Kind }> | undefined {
  return document.blocks.find((block): block is Extract<B, { kind: Kind }> => block.kind === kind);
}
