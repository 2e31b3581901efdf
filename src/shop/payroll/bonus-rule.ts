/*
 * Checks, stores and looks up the rule for the bonus on the average bill. Saving adds a dated row
 * and leaves older ones in place, so a past shift still finds the rule that applied when it
 * opened. Lookups work on the loaded history and rely on its order.
 */
import type { PayrollBonusRuleRow } from '../../db/rows/payroll.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, fieldsOf, isList } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import type { BonusTier, PayrollBonusRule } from './formulas.ts';
import { MAX_HOURLY_RATE_CENTS, requireWholeNumber } from './input.ts';

const MAX_BONUS_TIERS = 5;
const MAX_MIN_BILLS = 1000;

export interface BonusHistoryEntry {
  effective_from: string;
  rule: PayrollBonusRule;
}

/** Oldest first. */
export function loadBonusHistory(): BonusHistoryEntry[] {
  // The id settles ties: of two rules saved at the same moment, the later one comes last and wins.
  return sql<PayrollBonusRuleRow>('SELECT * FROM payroll_bonus_rules ORDER BY effective_from, id')
    .all()
    .map(({ effective_from, rule_json }) => ({ effective_from, rule: JSON.parse(rule_json) }));
}

/** Unlike a first rate, a rule is never backdated: it must not reach periods that have been paid. */
export function bonusRuleInForce(history: readonly BonusHistoryEntry[], openedAt: string): PayrollBonusRule | null {
  // With rules from 1 and 10 March, a shift opened on 5 March gets the first. One opened before 1
  // March gets null. Times are compared as text, so both must have the same format.
  return history.findLast((entry) => entry.effective_from <= openedAt)?.rule ?? null;
}

export function currentBonusRule(): PayrollBonusRule | null {
  return loadBonusHistory().at(-1)?.rule ?? null;
}

export function saveBonusRule(rule: PayrollBonusRule, actorUserId: string): void {
  insertRow<PayrollBonusRuleRow>('payroll_bonus_rules', {
    rule_json: JSON.stringify(rule),
    effective_from: now(),
    set_by: actorUserId,
  });
}

export function parseBonusRule(body: Fields): PayrollBonusRule {
  const min_bills = requireWholeNumber(
    body.min_bills,
    0,
    MAX_MIN_BILLS,
    `min_bills must be a whole number from 0 to ${MAX_MIN_BILLS}`,
  );
  // An empty list is accepted, since that is how the bonus is switched off.
  if (!isList(body.tiers) || body.tiers.length > MAX_BONUS_TIERS) {
    refuse(400, `tiers must be a list of at most ${MAX_BONUS_TIERS}`);
  }
  // Readers of the rule expect rising thresholds, so the order is fixed before saving.
  const tiers = body.tiers.map(parseTier).sort((a, b) => a.min_avg_cents - b.min_avg_cents);
  // Thresholds of 500, 500 and 800 leave a set of 2 for 3 tiers, which is refused.
  if (new Set(tiers.map((tier) => tier.min_avg_cents)).size < tiers.length) refuse(400, 'Tier thresholds must differ');
  return { min_bills, tiers };
}

function parseTier(tier: unknown): BonusTier {
  const { min_avg_cents, bonus_cents } = fieldsOf(tier);
  return {
    min_avg_cents: requireWholeNumber(min_avg_cents, 1, MAX_HOURLY_RATE_CENTS, 'Each tier needs min_avg_cents above 0'),
    bonus_cents: requireWholeNumber(bonus_cents, 0, MAX_HOURLY_RATE_CENTS, 'Each tier needs bonus_cents of 0 or more'),
  };
}
