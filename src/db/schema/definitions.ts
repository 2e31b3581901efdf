import type { Database } from 'better-sqlite3';
import { isSafeIdentifier } from '../tables.ts';
import {
  columnsOf,
  effectiveDefault,
  foreignKeySignatures,
  foreignKeysOf,
  indexColumns,
  indexesOf,
  schemaObjects,
} from './pragmas.ts';

/**
 * Every object of a schema by "type:name", in a form that is equal for equal schemas. A table that grew through
 * migrations has another CREATE text and column order than one made new, so tables are described, not quoted.
 *
 * A table that is listed in `knownColumns` is described as if it had no other columns.
 */
export function getSchemaDefinitions(
  db: Database,
  knownColumns?: ReadonlyMap<string, readonly string[]>,
): Map<string, string> {
  const definitions = new Map<string, string>();
  for (const { type, name, sql } of schemaObjects(db)) {
    if (/^sqlite./is.test(name) || name === '_mirel_meta') continue;
    const text = normalizeSchemaSql(sql);
    const isDescribed = type === 'table' && isSafeIdentifier(name);
    definitions.set(
      `${type}:${name}`,
      isDescribed ? describeTableStructure(db, name, text, knownColumns?.get(name)) : text,
    );
  }
  return definitions;
}

/** String literals are normalised too. That does no harm, because both sides of a comparison are treated alike. */
function normalizeSchemaSql(sql: string | null): string {
  return (sql ?? '')
    .replace(/--.*/g, ' ')
    .replace(/\/\*.*?\*\//gs, ' ')
    .replace(/"([A-Za-z_]\w*)"/g, '$1')
    .replace(/\s+/g, ' ')
    .replace(/ ?([(),]) ?/g, '$1')
    .trim();
}

/** What the pragmas do not tell is read from the normalised text. */
function describeTableStructure(db: Database, table: string, text: string, knownColumns?: readonly string[]): string {
  const found = (pattern: RegExp) =>
    Array.from(text.matchAll(pattern), (match) => (match[1] ?? match[0]).toUpperCase()).sort();
  return JSON.stringify({
    uniqueConstraints: indexesOf(db, table)
      .filter(({ origin, name }) => origin !== 'c' && isSafeIdentifier(name))
      .map(({ origin, unique, name }) => `${origin}:${unique}:${indexColumns(db, name).join(',')}`)
      .sort(),
    autoincrement: /\bAUTOINCREMENT\b/i.test(text),
    withoutRowid: /\bWITHOUT ROWID\b/i.test(text),
    strict: /\)(WITHOUT ROWID,)?STRICT(,WITHOUT ROWID)? ?;?$/i.test(text),
    deferrable: found(/\b(?:NOT )?DEFERRABLE\b(?: INITIALLY \w+)?/gi),
    conflictClauses: found(/\bON CONFLICT (\w+)/gi),
    collations: found(/\bCOLLATE (\w+)/gi),
    columns: columnsOf(db, table)
      .filter(({ name }) => knownColumns?.includes(name) ?? true)
      .map(
        (c) => `${c.name}|${c.type.toUpperCase()}|${c.notnull}|${effectiveDefault(c.dflt_value)}|${c.pk}|${c.hidden}`,
      )
      .sort(),
    foreignKeys: foreignKeySignatures(foreignKeysOf(db, table)),
    checks: extractParenthesizedClauses(text, /\bCHECK\s*(?=\()/gi),
    generated: extractParenthesizedClauses(text, /\bAS\s*(?=\()/gi),
    virtual: /^CREATE VIRTUAL TABLE/i.test(text) ? text : null,
  });
}

/** Each clause from its keyword to the parenthesis that closes it, sorted. */
function extractParenthesizedClauses(text: string, keyword: RegExp): string[] {
  return Array.from(text.matchAll(keyword))
    .flatMap((match) => {
      const end = closingParenthesis(text, match.index + match[0].length);
      return end === undefined ? [] : [text.slice(match.index, end + 1)];
    })
    .sort();
}

function closingParenthesis(text: string, opening: number): number | undefined {
  let depth = 0;
  let quoted = false;
  for (let at = opening; at < text.length; at++) {
    if (text[at] === "'") quoted = !quoted;
    if (quoted) continue;
    if (text[at] === '(') depth += 1;
    if (text[at] === ')' && --depth === 0) return at;
  }
  return undefined;
}
