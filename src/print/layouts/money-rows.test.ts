/*
 * Checks how money is written and how it is placed on narrow paper. The first table covers figures
 * and currency prefixes, the second the rows built from them, and the last two tests an amount too
 * wide for its line and a long column heading. Row results are compared as exact strings, so the
 * blanks that align the figures are part of what is tested.
 */
import { expect, it } from 'vitest';
import { GENERIC_THERMAL_CAPABILITIES as ASCII, LATIN_THERMAL_CAPABILITIES as LATIN } from '../escpos/capabilities.ts';
import { resolvePrinterContext } from '../escpos/profiles.ts';
import { addonRows, financialRows, itemGrid, itemRows, itemTableHeaderRow, taxBreakdownRows } from './money-rows.ts';
import { formatCurrency, resolveCurrencyPrefix } from './money-text.ts';

/**
 * The two blanks before the sign are part of the prefix. They make it visible when a row falls
 * back to the compact form without them.
 */
const money = (amount: unknown) => formatCurrency(amount, '  $');
/**
 * The columns are sized for `amount`, not for the row under test. An amount of 1 gives the least
 * amount width of 10, so 32 columns leave 18 for the name, and 16 leave only 2.
 */
const grid = (columns: number, amount = 1) => itemGrid([{ amount, addons: [] }], { columns, money });

// Among the edge cases, an amount that is not a number prints as zero with the decimals asked for,
// and Persian digits come out as Latin ones. The same sign can also give different prefixes: "¥"
// becomes "CNY" or "Yen" depending on the currency code.
it.each([
  [formatCurrency(7, '$', 'en-US', true), '$7'],
  [formatCurrency(7.5, '$', 'en-US', true), '$7.50'],
  [formatCurrency('x', '$', '', false, 3), '$0.000'],
  [formatCurrency(1234.5, '', 'fr-FR'), '1 234,50'],
  [formatCurrency(1234.5, '', 'de-CH'), "1'234.50"],
  [formatCurrency(-5, '', 'sv-SE'), '-5,00'],
  [formatCurrency(-1234, '', 'fa-IR-u-nu-arabext', false, 0), '-1,234'],
  [resolveCurrencyPrefix('€', false, LATIN), '  €'],
  [resolveCurrencyPrefix('€', true, ASCII), 'EUR'],
  [resolveCurrencyPrefix('₹', true), '  ₹'],
  [resolveCurrencyPrefix('₹', false, ASCII, true), '₹'],
  [resolveCurrencyPrefix('¥', false, ASCII, false, 'CNY'), 'CNY'],
  [resolveCurrencyPrefix('¥', false, ASCII, false, 'JPY'), 'Yen'],
  [resolveCurrencyPrefix('zł', false, LATIN, false, 'PLN'), 'PLN'],
])('writes money as %j', (text, expected) => expect(text).toBe(expected));

// Each case forces a different fallback. Quantity 12345 outgrows its 4 cells, so it takes 6 and
// the amount drops to the next line. For the tax title on 32 columns, 7 cells go to the rate with
// its blank, 5 to the amount and 1 to the gap, which leaves 19 for the title, dots included.
it.each([
  [
    itemRows({ name: 'Flat white with honey', quantity: 2, amount: 7 }, grid(32)),
    ['Flat white with   2        $7.00', 'honey'],
  ],
  [itemRows({ name: 'Iced latte', quantity: 2, amount: 7 }, grid(16)), ['Iced latte', '  2        $7.00']],
  [itemRows({ name: 'Tea', quantity: 2, amount: 7 }, grid(18)), ['Tea 2        $7.00']],
  [itemRows({ name: 'Tea', quantity: 12345, amount: 7 }, grid(16)), ['Tea       12345 ', '           $7.00']],
  [itemRows({ name: 'Tea', quantity: 1234, amount: 7 }, grid(6)), ['Tea', '  1234', ' $7.00']],
  [
    addonRows({ name: 'Vanilla bean syrup', price: 1, quantity: 2 }, grid(32)),
    ['+ Vanilla bean             $1.00', '    syrup x2'],
  ],
  [addonRows({ name: 'Shot', price: 1 }, grid(16)), ['  + Shot   $1.00']],
  [addonRows({ name: 'Vanilla bean', price: 1 }, grid(16)), ['+ Vanilla bean', '           $1.00']],
  [financialRows('Discount', '-  $1.00', 16), ['Discount  -$1.00']],
  [financialRows('Total after refund', '  $1.00', 16), ['Total after', 'refund', '           $1.00']],
  [taxBreakdownRows('Municipal hospitality tax surplus.', 12.5, '  $2.33', 32), ['Municipal hospita.. @12.5% $2.33']],
  [taxBreakdownRows('VAT', 12.5, '  $12.33', 16), ['VAT @12.5%', '          $12.33']],
  [taxBreakdownRows('Hospitality', 12.345, '  $1.00', 14), ['Hospitality', '@12.345% $1.00']],
  [taxBreakdownRows('Municipal hospitality tax surplus.', null, '  $2.33', 32), ['Municipal hospital..       $2.33']],
])('keeps the figures whole in %j', (lines, expected) => expect(lines).toEqual(expected));

// The width in the message is that of the compact amount, 18 cells without the prefix blanks, so
// even the shortest form fails on 16 columns.
it('stops rather than cut an amount', () => {
  expect(() => itemRows({ name: 'Tea', quantity: 1, amount: 1e10 }, grid(16))).toThrow(
    'Receipt item amount "$10,000,000,000.00" (18 cells) overflows available line width (16 columns)',
  );
});

// The amount heading takes 5 cells and starts at cell 27. The 10-cell quantity heading plus one
// blank must end before it, so it starts at 16 instead of its usual 18.
it('moves a long quantity heading left only as far as it must', () => {
  const drawn = { ...grid(32), capabilities: resolvePrinterContext({}).capabilities };
  expect(itemTableHeaderRow({ item: 'Товар', quantity: 'Количество', amount: 'Сумма' }, drawn)).toBe(
    'Товар           Количество Сумма',
  );
});
