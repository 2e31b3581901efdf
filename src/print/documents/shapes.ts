// The tests that the document guards are put together from. Fields that a shape does not name are ignored.

export type Shape = (value: unknown) => boolean;

export const isText: Shape = (value) => typeof value === 'string';

export const isNumber: Shape = Number.isFinite;

export function oneOf(...allowed: readonly unknown[]): Shape {
  return (value) => allowed.includes(value);
}

/** The field is always there, and holds null when there is nothing to print. */
export function orNull(shape: Shape): Shape {
  return (value) => value === null || shape(value);
}

/** The field is left out when there is nothing to print. */
export function orAbsent(shape: Shape): Shape {
  return (value) => value === undefined || shape(value);
}

export function listOf(shape: Shape): Shape {
  // Spread, because `every` would skip the holes that a structured clone preserves.
  return (value) => Array.isArray(value) && [...value].every(shape);
}

function fieldOf(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null ? Reflect.get(value, name) : undefined;
}

export function recordOf(fields: Readonly<Record<string, Shape>>): Shape {
  const tests = Object.entries(fields);
  return (value) =>
    typeof value === 'object' && value !== null && tests.every(([name, shape]) => shape(fieldOf(value, name)));
}

export const isDirection = oneOf('ltr', 'rtl');

export const isSemanticLabel = recordOf({ primary: isText, conceptId: orAbsent(isText), secondary: orAbsent(isText) });

export const isDirectionalText = recordOf({ text: isText, direction: isDirection });

export const isOptionalText = orNull(isDirectionalText);

export const isLabelledName = recordOf({ label: isSemanticLabel, name: isDirectionalText });

const isDirectionSpec = recordOf({ base: isDirection, document: isDirection, block: isDirection, value: isDirection });

function isLanguages(value: unknown, most: number): boolean {
  const isCode: Shape = (code) => typeof code === 'string' && code !== '';
  return Array.isArray(value) && value.length >= 1 && value.length <= most && listOf(isCode)(value);
}

interface DocumentShape<Kind extends string> {
  readonly maxLanguages: 1 | 2;
  /** The shape of each kind of block, beyond its `kind` and `direction`. */
  readonly blocks: Readonly<Record<Kind, Shape>>;
  /** Checks the kinds of the blocks, in the document's order. */
  readonly arrangement: (kinds: readonly unknown[]) => boolean;
}

export function documentOf<Kind extends string>({ maxLanguages, blocks, arrangement }: DocumentShape<Kind>): Shape {
  const shapes = new Map<unknown, Shape>(Object.entries(blocks));
  const isBlock: Shape = (block) =>
    isDirection(fieldOf(block, 'direction')) && shapes.get(fieldOf(block, 'kind'))?.(block) === true;
  return recordOf({
    version: oneOf(1),
    direction: isDirectionSpec,
    languages: (value) => isLanguages(value, maxLanguages),
    blocks: (value) =>
      Array.isArray(value) && listOf(isBlock)(value) && arrangement(value.map((block) => fieldOf(block, 'kind'))),
  });
}
