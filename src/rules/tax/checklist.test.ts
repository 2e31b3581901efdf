/*
 * Tests `checkPack` through a table and `hasPackStructure` through three values. Each table row
 * starts from a sample pack and facts that pass, changes as little as it needs, and names the
 * numbers of the checks that must then fail. Because the whole list of failures is compared, a row
 * also shows that its change leaves the other checks alone.
 */
import { describe, expect, it } from 'vitest';
import { fixedRule, percentRule, samplePack } from '../../../tests/support/tax-packs.ts';
import { checkPack, hasPackStructure, type PackFacts } from './checklist.ts';
import type { TaxPack } from './pack.ts';

/**
 * Version and date must equal those of the sample pack, or check 3 would fail in every row.
 */
const row = { version: '1.0.0', schema_version: 1, effective_from: '2026-01-01', status: 'installed' };
const SOUND: PackFacts = {
  row,
  appVersion: '2.4.7',
  digestMatches: true,
  trusted: true,
  activePack: null,
  overrideCategoryIds: [],
};
const format = (pattern: string) => ({ registrationNumberFormat: { pattern, description: 'Digits' } });
/**
 * The sample pack has neither the rule "old" nor the category "gone", so checks 19 and 20 fail
 * together, except for a local publisher.
 */
const dropped = { activePack: samplePack({ rules: [percentRule('old', '1')] }), overrideCategoryIds: ['gone'] };

describe('the pack checklist', () => {
  // A minimum of 2.10.0 must fail against 2.4.7, which a comparison as text would let through.
  // Some changes break several checks: a rule based on itself is a cycle and also fails the trial
  // calculation of check 23.
  it.each<[number[], object, Partial<PackFacts>?]>([
    [[], { ...format('^\\d+$'), minMirelVersion: '2.4.7-beta' }],
    [[1], { schemaVersion: 2 }],
    [[2], { country: 'us' }],
    [[3], { effectiveTo: '2025-12-31' }],
    [[3], { version: '1.0.1' }],
    [[4], { minMirelVersion: '2.10.0' }],
    [[5, 6, 7], {}, { digestMatches: false, trusted: false, row: { ...row, status: 'revoked' } }],
    [[8], { rules: [percentRule('A', '1'), percentRule('A', '2')] }],
    [[9], { unclassifiedCategoryId: 'gone' }],
    [[10], { rules: [percentRule('A', '1', { categoryIds: ['standard', 'gone'] })] }],
    [[11, 23], { rules: [percentRule('A', '1', { baseRuleIds: ['A'] })] }],
    [[12], { rules: [percentRule('a:b', '1'), percentRule('C', '1', { baseRuleIds: ['a:b'] })] }],
    [[13], { rules: [percentRule('A', '0', { rate: 0 })] }],
    [[13], { payableRounding: { increment: '1001', method: 'floor' } }],
    [[14, 15, 23], { rules: [percentRule('A', '1'), { ...fixedRule('F', '1'), baseRuleIds: ['A'] }] }],
    [[15], { rules: [fixedRule('F', '100'), percentRule('A', '10', { baseRuleIds: ['F'] })] }],
    [[16], { rules: [{ ...percentRule('A', '1'), conditions: { weekday: 1 } }] }],
    [[17], { payableRounding: { increment: '1', method: 'toString' } }],
    [[18], { currency: 'usd' }],
    [[19, 20], {}, dropped],
    [[], { publisher: 'local' }, dropped],
    [[21], { rules: [percentRule('A', '1', { label: '' })] }],
    [[22], { notes: [{ link: 'JavaScript:run()' }] }],
    [[22], { notes: 'a..\\b' }],
    [[23], { rules: [percentRule('A', '1', { conditions: { customerStateRelation: 'interstate' } })] }],
    [[25], format('^(\\d+)+$')],
    [[25], format('[')],
    [[26], { publisher: 'local', sourceType: 'community' }],
  ])('fails exactly %j for %j', (failed, changes: Partial<TaxPack>, facts = {}) => {
    const { valid, checks } = checkPack(samplePack(changes), { ...SOUND, ...facts });
    expect(checks.filter((check) => !check.passed).map((check) => check.id)).toEqual(failed);
    // The count must be raised with every check that is added.
    expect([valid, checks.length]).toEqual([failed.length === 0, 26]);
  });

  it('does not take a text for a list of business types', () => {
    // A text has a length and an `includes` like a list, but no `every`, which the check of
    // conditions calls.
    const rules = [{ ...percentRule('A', '1'), conditions: { businessTypes: 'restaurant' } }];
    expect([samplePack(), { ...samplePack(), rules }, null].map(hasPackStructure)).toEqual([true, false, false]);
  });
});
