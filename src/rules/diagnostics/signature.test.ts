/*
 * Checks which parts of an error message survive into its template by comparing whole messages
 * with the exact text expected. The first table exercises the token rules alone; the cases after
 * it add the class name, the summary and the informative flag.
 */
import { expect, it } from 'vitest';
import { deriveDiagnosticSignature, deriveDiagnosticTemplate, errorClassOf } from './signature.ts';

// Some rows differ by one detail that changes the rule applied. `orders.id` has the shape of a
// host name and becomes `<url>`; the underscore in `orders.order_number` rules that out, so it
// stays as a schema name after `failed:`. In the last row the cut to 240 characters follows the
// trim, so the expected text ends in a blank.
it.each([
  ['no such table: customers_archive', 'no such table: customers_archive'],
  ['UNIQUE constraint failed: orders.order_number', 'UNIQUE constraint failed: orders.order_number'],
  ['UNIQUE constraint failed: orders.id', 'UNIQUE constraint failed: <url>'],
  ['Customer Ada Quill not found', 'not found'],
  ['Product "Flat white" is out of stock', '<string> is out of'],
  ['connect ECONNREFUSED 127.0.0.1:9100', '<url>'],
  ['timeout at 12:30', 'timeout at <url>'],
  ['version 1.2.3 needed', '<url>'],
  ['Invalid amount 12.50', 'Invalid <url>'],
  ['Invalid amount +12.50 .5', 'Invalid <number> <number>'],
  ['row 1234567 locked', 'row <number> locked'],
  ['row 12345678901234567 deadbeef locked', 'row <id> <id> locked'],
  ['order 3f2504e0-4f89-11d3-9a0c-0305e82c3301 missing', 'order <id>'],
  ['/api/orders C:\\till\\x failed', '<path> <path> failed'],
  ['failed: http://localhost:3001/api', 'failed:'],
  ['Printer offline (code 5).', 'Printer offline <number>).'],
  ["it's broken", ''],
  ['"table" customers', '<string> customers'],
  ['table Пётр customers', 'table'],
  ['Kitchen\n\tTable', 'Kitchen Table'],
  ['a'.repeat(500), '<id>'],
  ['error '.repeat(60), 'error '.repeat(40)],
])('reduces %s', (message, template) => {
  expect(deriveDiagnosticTemplate(message)).toBe(template);
});

it('joins class and template, and tells whether they say anything', () => {
  expect(deriveDiagnosticSignature({ errorClass: ' SqliteError ', message: 'no such table: orders' })).toEqual({
    error_class: 'SqliteError',
    signature: 'SqliteError: no such table: orders',
    summary: 'The database rejected a request: no such table: orders.',
    is_informative: true,
  });
  // The template is `<string> <number> not found`: two real words, one short of the three
  // required.
  expect(deriveDiagnosticSignature({ message: '"Ada" 12 not found' }).is_informative).toBe(false);
  // The name limit is 40 characters, so 41 fall back to `Error`. `constructor` is a valid name but
  // has no phrase of its own.
  for (const [errorClass, signature] of [
    ['Bad-Name', 'Error'],
    ['E'.repeat(41), 'Error'],
    ['constructor', 'constructor'],
  ]) {
    expect(deriveDiagnosticSignature({ errorClass })).toMatchObject({
      signature,
      summary: 'An unexpected problem occurred.',
    });
  }
});

it('names the class of whatever was thrown', () => {
  expect([new RangeError('x'), { name: 'Odd' }, { name: '_odd' }, 'text', null].map(errorClassOf)).toEqual([
    'RangeError',
    'Odd',
    'Error',
    'Error',
    'Error',
  ]);
});
