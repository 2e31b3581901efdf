/*
 * Checks that a failure report either becomes a complete registry record or is dropped as a whole.
 * The registry's size is pinned first, then each row is produced from the smallest facts it
 * allows, and the last tables try input that lies just outside the rules.
 */
import { expect, it } from 'vitest';
import { serializeOperationFailure } from './operation-failure.ts';
import { OPERATION_FAILURE_REGISTRY as REGISTRY } from './registry.ts';

/**
 * A version 4 UUID in capitals. Replacing -41 with -11 below turns it into version 1.
 */
const ID = '3F2504E0-4F89-41D3-9A0C-0305E82C3301';
const PAYMENT = { capture_point: 'hb.backend.payment.create.validation', outcome: 'not_applied' };
const IMPORT = { capture_point: 'hb.backend.menu_csv.import.row_rejections', outcome: 'partial' };

// These totals fail as soon as a row is added or removed, as a reminder that the receiver must
// change with it.
it('holds the vocabulary that the receiver knows', () => {
  expect(REGISTRY).toHaveLength(117);
  expect(REGISTRY.filter((row) => row.capture_point.startsWith('hb.backend.'))).toHaveLength(92);
  expect(REGISTRY.filter((row) => Object.keys(row.facts).length === 0)).toHaveLength(81);
  expect(new Set(REGISTRY.map((row) => row.operation)).size).toBe(35);
});

it('produces every row, and the same record from a record', () => {
  for (const { capture_point, outcomes, facts: rules } of REGISTRY) {
    // States each fact, optional ones included, with its first listed value or its lower bound.
    const facts = Object.fromEntries(
      Object.entries(rules).map(([name, rule]) => [name, rule.type === 'enum' ? rule.values[0] : rule.min]),
    );
    const record = serializeOperationFailure({ capture_point, outcome: outcomes[0], correlation_id: ID, facts });
    expect(record).toMatchObject({ capture_point, correlation_id: ID, facts });
    // A record may pass through again unchanged: the names it got from the registry are ignored on
    // input and added anew.
    expect(serializeOperationFailure(record)).toEqual(record);
  }
});

// JSON.parse makes __proto__ an own key, which an object literal would not. Both it and
// constructor exist on every plain object, so they would be found by a lookup that is not limited
// to own keys.
it.each<[string, unknown]>([
  ['no record', 'text'],
  ['an inherited name', { ...PAYMENT, capture_point: 'constructor' }],
  ['another outcome', { ...PAYMENT, outcome: 'applied' }],
  ['a null id', { ...PAYMENT, correlation_id: null }],
  ['a UUID of version 1', { ...PAYMENT, correlation_id: ID.replace('-41', '-11') }],
  ['null facts', { ...PAYMENT, facts: null }],
  ['an inherited fact', { ...PAYMENT, facts: JSON.parse('{"__proto__": "x"}') }],
  ['an unlisted code', { ...PAYMENT, facts: { display_code: 'constructor' } }],
  ['a missing required fact', { ...IMPORT, facts: { failed_count: 1 } }],
  ['a count out of bounds', { ...IMPORT, facts: { failed_count: 10_001, changed_count: 0 } }],
  ['a count as text', { ...IMPORT, facts: { failed_count: '1', changed_count: 0 } }],
])('drops %s', (_, input) => {
  expect(serializeOperationFailure(input)).toBeNull();
});

it('records a code that only the till knows as a listed one, or not at all', () => {
  // Optional chaining keeps a dropped record, which gives undefined, apart from a record with
  // empty facts.
  const factsOf = (display_code: string) => serializeOperationFailure({ ...PAYMENT, facts: { display_code } })?.facts;
  expect(factsOf('card_transaction_id_required')).toEqual({ display_code: 'payment_input_invalid' });
  expect(factsOf('day_already_closed')).toEqual({});
});
