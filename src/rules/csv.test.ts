/*
 * Exercises the CSV writer and reader, together where it matters: rows encoded as quote-v1 go
 * through `parseCSV` and are decoded cell by cell. Fixed tables pin the exact output, the reading
 * of unmarked cells, the size limits and the error texts. `toObjects` runs on parsed rows, so its
 * own refusal and header mapping are covered as well.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { decodeLegacyProvenField, decodeQuoteV1Field, toCsvRow, toQuoteV1CsvRow } from './csv.ts';
import { parseCSV, toObjects } from './csv-reader.ts';

describe('writing', () => {
  // Numbers skip the formula guard, so -5 keeps a bare minus. For 1.25e21 the digits "25" are
  // padded to 21 places after the 1.
  it.each([
    [[null, undefined, ''], ',,'],
    [['-', 'a=b', '\t+1', '\ufeff@x', "'Tis"], "'-,a=b,'\t+1,'\ufeff@x,'Tis"],
    [['=a,b', 'say "hi"', 'a\rb'], `"'=a,b","say ""hi""","a\rb"`],
    [['Guest;=1+41;', 'a; b', 'a;"=1"', 'a\n -1'], `Guest;'=1+41;,a; b,"a;'""=1""","a\n' -1"`],
    [[-5, 0.1, -1.5e-7, 1.25e21], '-5,0.1,-0.00000015,1250000000000000000000'],
  ])('writes %j', (fields, line) => {
    expect(toCsvRow(fields)).toBe(line);
  });

  it('gives back every text that went through quote-v1, and lets none out as a formula', () => {
    const text = fc.string({ unit: fc.constantFrom(...`'"=+-@,; \t\r\na`) });
    const roundTrip = fc.property(fc.array(text, { maxLength: 8 }), (texts) => {
      // The leading `first` keeps the row from being blank; otherwise `parseCSV` would drop it
      // when the texts are empty or only blanks.
      const [, cells = []] = parseCSV(`header\n${toQuoteV1CsvRow(['first', ...texts])}`);
      // Some spreadsheet programs split at semicolons, and then at the line breaks inside a cell too.
      const pieces = cells.flatMap((cell) => [cell, ...cell.split(/[;\r\n]/)]);
      expect(pieces.filter((piece) => /^\s*[=+\-@]/.test(piece))).toEqual([]);
      expect(cells.slice(1).map(decodeQuoteV1Field)).toEqual(texts);
    });
    // The fixed seed makes every run test the same 500 cases.
    fc.assert(roundTrip, { seed: 1, numRuns: 500 });
  });

  // The stored value decides. In the second case the cell lost its trailing blank, and the stored
  // text restores it. The sixth has only the first apostrophe, while today's guard would write
  // `'=x;'=y`, so the older form must match too.
  it.each([
    ["'=x", '=x', '=x'],
    ["'=x", '=x ', '=x '],
    ["'=x", 'y', "'=x"],
    ["'x", 'x', "'x"],
    ["Contains:\n'- milk", 'Contains:\n- milk', 'Contains:\n- milk'],
    ["'=x;=y", '=x;=y', '=x;=y'],
    ['', '=x', ''],
  ])('reads the unmarked cell %j against the stored %j as %j', (cell, stored, text) => {
    expect(decodeLegacyProvenField(cell, stored)).toBe(text);
  });
});

describe('reading', () => {
  it('takes every kind of line end, keeps those inside quotes and drops blank rows', () => {
    expect(parseCSV('a,"b\r\nc"\r\n \t,\r"d""e",\nf,""')).toEqual([
      ['a', 'b\r\nc'],
      ['d"e', ''],
      ['f', ''],
    ]);
  });

  // Ten lines of 9,999 letters and a line feed make exactly 100,000 bytes; 63 commas make 64
  // cells; blank lines do not count towards the row limit.
  it('reads a text that is at its limits', () => {
    expect(parseCSV(`${'x'.repeat(9_999)}\n`.repeat(10))).toHaveLength(10);
    expect(parseCSV(`${'x'.repeat(10_000)}${','.repeat(63)}`)[0]).toHaveLength(64);
    expect(parseCSV('x\n\n'.repeat(10_000))).toHaveLength(10_000);
  });

  // The first text has far fewer than 100,000 characters but 33,333 × 3 + 2 = 100,001 bytes. In
  // the fifth, CRLF counts as one line end and the lone CR as another, hence row 3.
  it.each([
    ['CSV exceeds the 100000-byte size limit', `${'é\n'.repeat(33_333)}ab`],
    ['CSV cell on row 2 exceeds the 10000-character length limit', `a\n${'x'.repeat(10_001)}`],
    ['CSV row 1 exceeds the 64-cell limit', ','.repeat(64)],
    ['CSV exceeds the 10000-row limit', 'x\n'.repeat(10_001)],
    ['Malformed CSV: unexpected character after closing quote on row 3', '"a\r\nb\rc" ,d'],
    ['Malformed CSV: unexpected quote on row 2', 'a\r\n "b"'],
    ['Malformed CSV: unterminated quoted field on row 2', '"a\nb'],
    ['CSV row 2 has 2 cells; expected at most 1', 'a\n\nb,c'],
  ])('refuses with: %s', (message, text) => {
    expect(() => toObjects(parseCSV(text))).toThrow(message);
  });

  it('maps cells to header names, keeping the blanks ahead of a formula in text columns only', () => {
    const records = toObjects(parseCSV('\ufeff Name ,PRICE,x,x,sku\n =1 , =1 ,first,second'));
    expect(records.map(Object.fromEntries)).toEqual([{ name: ' =1', price: '=1', x: 'second', sku: '' }]);
  });
});
