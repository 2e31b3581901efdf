/*
 * Rebuilds an exception report from a fixed set of fields: error name, redacted message, mechanism
 * flags and places in the project's code. The list function sends each part of an entry through
 * its own helper. A part that fails its check is replaced by a default or left out, so bad input
 * does not make the report fail.
 */
import { type Fields, fieldsOf, isList, toNumber } from '../fields.ts';
import { projectRelativeFile } from './paths.ts';
import { definedOnly, textMatching } from './values.ts';

const MAX_EXCEPTIONS = 5;
const MAX_FRAMES = 50;
const MAX_MESSAGE_LENGTH = 300;
const MAX_POSITION = 10_000_000;

const ERROR_NAME = /^[A-Za-z_$][\w$]{0,80}$/;
/**
 * Dots are allowed, so 'order.total' counts as a name and stays readable in a message.
 */
const PROPERTY_NAME = /^[A-Za-z_$][\w$.]{0,60}$/;
/** The look-behind keeps a long run without an at sign from being scanned again from each of its characters. */
const EMAIL = /(?<![^\s@"'<>])[^\s@"'<>]+@[^\s@"'<>]+\.[^\s@"'<>]+/g;

const firstLine = (text: unknown) => (typeof text === 'string' ? (text.split(/[\r\n]/, 1)[0] ?? '') : '');
const booleanOnly = (value: unknown) => (typeof value === 'boolean' ? value : undefined);

/** The first line of a message, without addresses, quoted values and long numbers. */
export function redactExceptionMessage(message: unknown): string {
  // Two digits stay, as in "table 42"; "+1 (555) 010-2030" holds eleven and becomes <n>.
  const text = firstLine(message)
    .replace(EMAIL, '<email>')
    .replace(/\b[a-z][a-z0-9+.-]*:\/\/\S*/gi, '<url>')
    .replace(/"[^"]*"|“[^”]*”|`[^`]*`/g, '"<redacted>"')
    .replace(/'([^']*)'/g, (quoted, inside: string) => (PROPERTY_NAME.test(inside) ? quoted : "'<redacted>'"))
    .replace(/\+?\d[\d\s().-]+\d/g, (run) => (run.replace(/\D/g, '').length >= 3 ? '<n>' : run))
    .trim();
  // The cut comes last, because cutting first could split an address or a quoted text so that its
  // pattern no longer matches.
  return text.length > MAX_MESSAGE_LENGTH ? `${text.slice(0, MAX_MESSAGE_LENGTH)}…` : text;
}

export function sanitizeErrorName(name: unknown, stack?: unknown): string {
  // With an unfit name, the stack line "TypeError: x is null" still gives "TypeError".
  return textMatching(ERROR_NAME, name) ?? textMatching(ERROR_NAME, firstLine(stack).split(':')[0]?.trim()) ?? 'Error';
}

export function stackFrameLines(stack: unknown): string[] {
  if (typeof stack !== 'string') return [];
  return stack
    .split('\n')
    .filter((line) => line.trim().startsWith('at '))
    .slice(0, MAX_FRAMES);
}

/** Always at least one entry. */
export function scrubExceptionList(list: unknown): Fields[] {
  // A missing or empty list becomes one empty entry, which comes out as a plain "Error" without
  // frames.
  const entries = isList(list) && list.length > 0 ? list.slice(0, MAX_EXCEPTIONS) : [{}];
  return entries.map(fieldsOf).map(({ type, value, stacktrace, mechanism }) => {
    const { frames } = fieldsOf(stacktrace);
    // The frame limit counts after scrubbing, so dropped frames use up none of the 50 places, and
    // the end of the list is what stays.
    return definedOnly({
      type: sanitizeErrorName(type),
      stacktrace: { type: 'raw', frames: isList(frames) ? frames.flatMap(scrubFrame).slice(-MAX_FRAMES) : [] },
      value: redactExceptionMessage(value) || undefined,
      mechanism: scrubMechanism(fieldsOf(mechanism)),
    });
  });
}

function scrubMechanism({ handled, synthetic, type }: Fields): Fields | undefined {
  const kept = definedOnly({
    handled: booleanOnly(handled),
    synthetic: booleanOnly(synthetic),
    type: textMatching(/^[\w-]{1,40}$/, type),
  });
  // Undefined instead of an empty object lets the caller's definedOnly leave the field out.
  return Object.keys(kept).length > 0 ? kept : undefined;
}

/** Keeps only a location in the project's own code. Source lines and variables are always dropped. */
function scrubFrame(source: unknown): Fields[] {
  const frame = fieldsOf(source);
  const filename = projectRelativeFile(frame.filename);
  const lineno = position(frame.lineno);
  // The empty list makes flatMap skip this frame.
  if (!filename || !lineno) return [];
  const reduced = {
    filename,
    lineno,
    colno: position(frame.colno),
    function: textMatching(/^[A-Za-z_$<][\w$.<>]{0,99}$/, frame.function),
    in_app: booleanOnly(frame.in_app),
    platform: textMatching(/^[\w:]{1,40}$/, frame.platform),
    chunk_id: textMatching(/^[\w-]{1,100}$/, frame.chunk_id),
  };
  return [definedOnly(reduced)];
}

function position(value: unknown): number | undefined {
  // The text "7" counts as 7, while other types become 0, which is below the range and gives
  // undefined.
  const number = typeof value === 'number' || typeof value === 'string' ? toNumber(value) : 0;
  return Number.isInteger(number) && number >= 1 && number <= MAX_POSITION ? number : undefined;
}
