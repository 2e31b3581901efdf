import { toNumber } from '../../rules/fields.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import { PAYMENT_METHOD_CONCEPTS } from '../labels/vocabulary.ts';
import { resolveDirectionSpec, resolveValueDirection, type TextDirection } from '../text/direction.ts';
import type { DirectionalText, DocumentOf, LabelContext, SemanticLabel } from './values.ts';

export function directionalText(text: string, base: TextDirection): DirectionalText {
  return { text, direction: resolveValueDirection(text, base) };
}

/** A label from a pair of texts that the caller already holds. */
export function bilingualLabel(
  text: { readonly primary: string; readonly secondary?: string },
  conceptId?: string,
): SemanticLabel {
  return {
    ...(conceptId !== undefined && { conceptId }),
    primary: text.primary,
    ...(text.secondary !== undefined && { secondary: text.secondary }),
  };
}

export function literalLabel(text: string): SemanticLabel {
  return { primary: text };
}

/** Makes the labels and texts of one document, in its languages and direction. */
export interface Wording {
  readonly direction: TextDirection;
  label(conceptId: PrintConceptId): SemanticLabel;
  /** Cash, card and wallet are translated; a method that the shop named prints as it is. */
  methodLabel(method: string): SemanticLabel;
  text(value: string | undefined): DirectionalText;
  /** Null for a missing or empty text. */
  optionalText(value: string | null | undefined): DirectionalText | null;
}

export function wordingOf({ languages, baseDirection, resolveLabel }: LabelContext): Wording {
  const [primary = 'en', secondary] = languages;
  const label = (conceptId: PrintConceptId) =>
    bilingualLabel(
      {
        primary: resolveLabel(conceptId, primary),
        secondary: secondary ? resolveLabel(conceptId, secondary) : undefined,
      },
      conceptId,
    );
  return {
    direction: baseDirection,
    label,
    methodLabel(method) {
      const conceptId = PAYMENT_METHOD_CONCEPTS.get(method.toLowerCase());
      return conceptId ? label(conceptId) : literalLabel(method);
    },
    text: (value) => directionalText(value ?? '', baseDirection),
    optionalText: (value) => (value ? directionalText(value, baseDirection) : null),
  };
}

/** For papers that staff read: they are labelled in the first language only. */
export function primaryWordingOf(context: LabelContext): Wording {
  return wordingOf({ ...context, languages: context.languages.slice(0, 1) });
}

/** The members that every document opens with. */
export function documentHead(context: LabelContext): Omit<DocumentOf<never>, 'blocks'> {
  return { version: 1, direction: resolveDirectionSpec(context.baseDirection), languages: context.languages };
}

/** A stored figure as a number; whatever does not read as a finite one counts as 0. */
export function figure(value: unknown): number {
  const number = toNumber(value);
  return Number.isFinite(number) ? number : 0;
}
