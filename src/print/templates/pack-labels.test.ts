/*
 * Pins the two passes that a pack's texts go through: strict checks that throw at install, and
 * lenient cleaning at print. A label "{CUT}" passes the first, which looks at ids, types and
 * lengths, and loses its token in the second. Likewise the charge row "tip" is refused at install
 * but merely left out at print.
 */
import { describe, expect, it } from 'vitest';
import {
  declaredTemplateChargeRows,
  fitTemplateLabel,
  resolveTemplateLabel,
  validateTemplateChargeRows,
  validateTemplateLabelsMap,
} from './pack-labels.ts';

describe('pack labels at install', () => {
  it('accepts what is absent, empty or within the limits', () => {
    for (const labels of [null, {}, { total: 'x'.repeat(120), tax: '{CUT}' }]) {
      expect(() => validateTemplateLabelsMap(labels)).not.toThrow();
    }
    expect(() => validateTemplateChargeRows(['packagingCharge', 'serviceCharge'])).not.toThrow();
  });

  // The 65 entries have the keys "0" to "64", yet the size message is expected, so the count must
  // be checked before the ids. "constructor" would slip through if ids were sought with `in`,
  // which also finds inherited names.
  it.each([
    [[], 'must be an object mapping semantic label ids to strings'],
    [{ ...Array(65).fill('x') }, 'exceed the maximum of 64 entries'],
    [
      { constructor: 'x' },
      'Unknown print template label id "constructor". Supported ids: invoice, taxInvoice, subtotal',
    ],
    [{ total: 'x'.repeat(121) }, 'label "total" must be a non-empty string of at most 120 characters'],
    [{ total: '' }, 'label "total" must be a non-empty string'],
  ])('refuses the labels of case %#', (labels, message) => {
    expect(() => validateTemplateLabelsMap(labels)).toThrow(message);
  });

  it.each([
    [{}, 'must be an array of supported charge-row ids'],
    [['tip'], 'Unknown print template charge row "tip". Supported ids: serviceCharge, deliveryCharge, packagingCharge'],
    [['serviceCharge', 'serviceCharge'], 'Duplicate print template charge row "serviceCharge"'],
  ])('refuses the charge rows %j', (rows, message) => {
    expect(() => validateTemplateChargeRows(rows)).toThrow(message);
  });
});

describe('pack labels at print', () => {
  // In "{C{CUT}UT}" removing the inner token joins the rest into a second "{CUT}". Once that goes
  // too, nothing is left and the catalogue label prints.
  it.each([
    ['{BOLD}Sum{/BOLD} {Due}', 'Sum {Due}'],
    ['{C{CUT}UT}', 'TOTAL'],
    ['{RAW_BYTES:G3A=}Sum', 'Sum'],
    ['{RAW_BYTES:G3A=', 'G3A='],
    ['{RAW_{CUT}BYTES:G3A=', 'G3A='],
    [5, 'TOTAL'],
  ])('prints %j as %j', (total, text) => {
    expect(resolveTemplateLabel({ total }, 'total', 'xx')).toBe(text);
  });

  it('fits a label to its columns', () => {
    // Ten columns hold 8 characters and the mark, 3 leave no room for a mark, and 0 or 2.5 cut
    // nothing.
    const fitted = [10, 3, 14, 0, 2.5].map((columns) => fitTemplateLabel('Service Charge', columns));
    expect(fitted).toEqual(['Service ..', 'Ser', 'Service Charge', 'Service Charge', 'Service Charge']);
  });

  it('puts charge rows in their legal order', () => {
    const rows = declaredTemplateChargeRows(['packagingCharge', 'tip', 'serviceCharge']);
    expect(rows).toEqual(['serviceCharge', 'packagingCharge']);
  });
});
