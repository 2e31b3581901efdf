/*
 * Pins down the template rules from outside: what the validators accept, the exact wording and
 * order of their messages, and what a template does to a built bill. Broken input is compared with
 * the whole list of errors, so an extra, missing or reordered message fails. The later groups
 * build real documents through `buildBillDocument`, and check the transfer file and its names.
 */
import { describe, expect, it } from 'vitest';
import { buildBillDocument } from '../documents/bill.ts';
import { billData, contextOf } from '../documents/samples.test-support.ts';
import { getBlock } from '../documents/values.ts';
import { applyMerchantTemplate } from './apply-template.ts';
import { validateMerchantTemplateEnvelope } from './envelope.ts';
import { exportFileName, sanitizeClientFileName } from './file-names.ts';
import {
  type MerchantTemplatePayload,
  validateMerchantTemplate,
  validateMerchantTemplateText,
} from './merchant-template.ts';
import type { Validation } from './validation.ts';

/**
 * The valid head of a payload; tests add `blocks` so that only the part under test can fail.
 */
const root = { format: 'harbrin-merchant-print-template', documentType: 'receipt', schemaVersion: 1 } as const;
/**
 * An accepted value gives an empty list, so a test that expects messages also fails when the input
 * is wrongly accepted.
 */
const errorsOf = (result: Validation<unknown>) => (result.ok ? [] : result.errors);

describe('template payload', () => {
  it('reports every violation, in order', () => {
    // The entries break different rules: not an object, an unknown kind, a label on a block that
    // takes none, and a repeated kind.
    const blocks = [
      7,
      { kind: 'footer', visible: 1, size: 2 },
      { kind: 'payments', visible: null, labels: { title: 5 } },
      { kind: 'payments', labels: null },
    ];
    // Entry 1 has no message about `visible: 1`, because checking stops at an unknown kind. Entry
    // 2 gets two messages for one label: the field is unknown and its value is not a string.
    expect(errorsOf(validateMerchantTemplate({ extra: 1, documentType: 'kot', schemaVersion: '1', blocks }))).toEqual([
      'root: unknown field "extra" (allowed: format, documentType, schemaVersion, blocks)',
      'root.format: expected "harbrin-merchant-print-template", got undefined',
      'root.documentType: unsupported document type "kot" (supported: receipt)',
      'root.schemaVersion: unsupported schema version "1"; this build supports major version 1 only',
      'blocks[0]: each block entry must be a JSON object',
      'blocks[1]: unknown field "size" (allowed: kind, visible, labels)',
      'blocks[1].kind: unknown block kind "footer" (allowed: business-header, customer, document-meta, item-table, totals, tax-breakdown, payments, message)',
      'blocks[2].visible: expected a boolean',
      'blocks[2].labels: unknown label field "title" for block "payments" (allowed: none)',
      'blocks[2].labels.title: expected a literal string',
      'blocks[3].kind: duplicate block "payments" — each block may appear at most once',
      'blocks[3].labels: expected an object of semantic label field -> literal text',
    ]);
    expect(errorsOf(validateMerchantTemplate({ ...root, blocks: [] }))).toEqual([
      'root.blocks: expected a non-empty array of block entries',
    ]);
  });

  // `tax` is a valid slot of `totals`, so only the text can be refused.
  const labelled = (tax: string) => ({ ...root, blocks: [{ kind: 'totals', labels: { tax } }] });

  // Covers upper-case tokens, opening, closing and with data, then a tab and the delete character.
  it.each(['{BOLD}Tax', 'Tax{/BOLD}', '{RAW_BYTES:G3A=}', '{RAW_BYTES:G3AAGfo=', 'a\tb', '\u007f'])(
    'refuses the label %j',
    (literal) => {
      expect(errorsOf(validateMerchantTemplate(labelled(literal)))).toEqual([
        'blocks[0].labels.tax: contains printer control characters or tokens',
      ]);
    },
  );

  // Braces alone are not refused, nor are mixed case, digits, quotes, a backslash or an empty
  // text.
  it.each(['', '{Bold} {} {1}', '5% "НДС" \\'])('accepts the label %j', (literal) => {
    expect(validateMerchantTemplate(labelled(literal)).ok).toBe(true);
  });

  // `é` is one character but two bytes in UTF-8. Padded to 262,143 characters the text is 262,144
  // bytes, exactly the limit; one more space makes 262,145. The padding is trailing white space,
  // which JSON permits.
  it('caps the text in bytes', () => {
    const text = JSON.stringify(labelled('é'));
    expect(validateMerchantTemplateText(text.padEnd(262_143)).ok).toBe(true);
    expect(errorsOf(validateMerchantTemplateText(text.padEnd(262_144)))).toEqual([
      'payload is 262145 bytes; the maximum allowed size is 262144 bytes',
    ]);
  });

  // The brackets take about 200,000 bytes, below the size limit, so the refusal has to come from a
  // later step.
  it('refuses a value nested beyond the stack instead of throwing', () => {
    expect(validateMerchantTemplateText(`{"format":${'['.repeat(100_000)}${']'.repeat(100_000)}}`).ok).toBe(false);
  });
});

describe('applying a template', () => {
  // Always a reprint, so that the message block has a reprint banner to relabel. The language
  // defaults to English alone.
  const apply = (blocks: MerchantTemplatePayload['blocks'], context = contextOf('en')) =>
    applyMerchantTemplate(buildBillDocument(billData({ isReprint: true }), context), { ...root, blocks });

  it('keeps the listed, visible blocks in the order of the list', () => {
    // `payments` is listed but hidden, and `totals` is put ahead of the header, so both filtering
    // and order show.
    const { blocks } = apply([{ kind: 'totals' }, { kind: 'payments', visible: false }, { kind: 'business-header' }]);
    expect(blocks.map(({ kind }) => kind)).toEqual(['totals', 'business-header']);
  });

  it('relabels rows without adding any or touching an amount', () => {
    // The bill has no discount, so the text `Saved` must not create a row. The empty quantity
    // label must replace the old text, while `item` gets no override and keeps its own.
    const { blocks } = apply([
      { kind: 'totals', labels: { grandTotal: 'To pay', discount: 'Saved' } },
      { kind: 'item-table', labels: { quantity: '', note: 'NB' } },
    ]);
    expect(blocks).toMatchObject([
      { grandTotal: { label: { conceptId: 'print.grandTotal', primary: 'To pay' }, amount: 10 }, discount: null },
      { header: { item: { primary: 'Item' }, quantity: { primary: '' } }, noteLabel: { primary: 'NB' } },
    ]);
  });

  it('gives a replaced label a second text only on a two-language receipt', () => {
    const banner = (...languages: string[]) =>
      getBlock(apply([{ kind: 'message', labels: { reprintBanner: 'COPY' } }], contextOf(...languages)), 'message');
    // `toStrictEqual` tells a missing key from one set to `undefined`, so a one-language label
    // must have no `secondary` key at all.
    expect(banner('en')?.reprintBanner).toStrictEqual({ conceptId: 'receipt.reprint', primary: 'COPY' });
    expect(banner('ar', 'en')?.reprintBanner).toMatchObject({ primary: 'COPY', secondary: 'COPY' });
  });
});

describe('transfer file', () => {
  it('reports every violation, in order', () => {
    // `origin` comes first in the file but last in the messages, which shows that the checks set
    // the order. `format`, `exportedAt` and `template` are left out to show how absent fields are
    // reported.
    const file = {
      origin: { sourceName: 1, by: 'x' },
      signed: true,
      schemaVersion: 2,
      appVersion: null,
      checksum: 'ab',
    };
    expect(errorsOf(validateMerchantTemplateEnvelope(file))).toEqual([
      'root: unknown field "signed" (allowed: format, schemaVersion, exportedAt, appVersion, origin, checksum, template)',
      'root.format: expected "harbrin-merchant-template", got undefined',
      'root.schemaVersion: unsupported transfer-file version 2; this build supports major version 1 only',
      'root.exportedAt: expected an ISO-8601 date-time string',
      'root.appVersion: expected a string',
      'root.checksum: expected a sha256 hex digest of the template payload',
      'root.template: expected the merchant template payload as a JSON object',
      'root.origin: unknown field "by" (allowed: sourceTemplateId, sourceName, sourceChecksum)',
      'root.origin.sourceName: expected a string',
    ]);
  });

  // Leap days follow the century rule: 2000 has one and 1900 does not. Hour 24, second 60, a
  // missing zone, lower-case letters and an offset without a colon are refused.
  it.each([
    ['2024-02-29T23:59:59.123+05:30', true],
    ['2000-02-29T00:00:00Z', true],
    ['1900-02-29T00:00:00Z', false],
    ['2026-13-01T00:00:00Z', false],
    ['2026-01-01T24:00:00Z', false],
    ['2026-01-01T00:00:60Z', false],
    ['2026-01-01T00:00:00', false],
    ['2026-01-01t00:00:00z', false],
    ['2026-01-01T00:00:00+0530', false],
  ])('takes %s as a date-time: %s', (exportedAt, ok) => {
    // An empty `template` passes because the envelope check looks only for an object, and the
    // capital letters show that the digest may be in either case.
    const file = { format: 'harbrin-merchant-template', schemaVersion: 1, checksum: 'A'.repeat(64), template: {} };
    expect(validateMerchantTemplateEnvelope({ ...file, exportedAt }).ok).toBe(ok);
  });

  it('is named by a plain slug, and remembered by the last part of a path', () => {
    // Normalising splits `è` into `e` and a mark, and the mark turns into a hyphen: `cre-me`.
    // Cyrillic letters leave one hyphen, which is stripped, so the fallback `template` is used.
    expect(['Main Receipt (Summer 2024)', 'Crème brûlée', 'Чек'].map(exportFileName)).toEqual([
      'main-receipt-summer-2024.harbrin-template.json',
      'cre-me-bru-le-e.harbrin-template.json',
      'template.harbrin-template.json',
    ]);
    // Both kinds of slash end a folder, and the colon is removed from `a:b.json`. A name that is
    // empty or just dots after trimming gives `undefined`, as does a number.
    const names = ['C:\\in\\a:b.json', '../../c.json', 'dir/', ' .. ', 5].map(sanitizeClientFileName);
    expect(names).toEqual(['ab.json', 'c.json', undefined, undefined, undefined]);
  });
});
