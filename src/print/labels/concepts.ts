import { en } from './languages/en.ts';

/** The dotted key of a printed label. */
export type PrintConceptId = keyof typeof en;

/** One language's labels. A missing or unknown id does not compile. */
export type LabelTable = Readonly<Record<PrintConceptId, string>>;

export function isPrintConceptId(id: string): id is PrintConceptId {
  return Object.hasOwn(en, id);
}

/** Exported for tests. */
export const PRINT_CONCEPT_IDS: readonly PrintConceptId[] = Object.keys(en).filter(isPrintConceptId);
