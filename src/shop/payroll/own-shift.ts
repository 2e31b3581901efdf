/*
 * Shows someone their own pay on the open shift, using the same calculation as the payroll, and
 * adds how far they are from a better bonus.
 */
import { getOpenSession } from '../drawer/gate.ts';
import { bonusRuleInForce, loadBonusHistory } from './bonus-rule.ts';
import type { BonusTier, PayrollBonusRule } from './formulas.ts';
import { type PayrollShift, payOnShifts } from './pay-lines.ts';
import { isOnPayroll, isZeroRate } from './rates.ts';
import { shiftWorkOf } from './shift-work.ts';

interface MyShiftPay {
  joined: boolean;
  shift: PayrollShift;
  bonus_rule: PayrollBonusRule | null;
  bills_needed: number;
  next_tier: BonusTier | null;
}

/** What someone has earned so far on the open shift; null when they are not on it or can earn nothing there. */
export function getMyShiftPay(userId: string, asOf: string): MyShiftPay | null {
  const open = getOpenSession();
  const work = open && shiftWorkOf(open.id, asOf);
  const own = work && payOnShifts([work], asOf).find(({ member }) => member.user_id === userId);
  // Only one shift was passed in, so the first line is the person's line on it.
  const shift = own?.lines[0];
  if (!own || !shift || !isOnPayroll(own.member)) return null;

  const joined = shift.attendance_id !== null;
  // Those who joined another's shift earn no bonus, so no rule is shown to them.
  const inForce = joined ? null : bonusRuleInForce(loadBonusHistory(), shift.opened_at);
  const rule = inForce?.tiers.length ? inForce : null;
  if (!rule && isZeroRate(shift)) return null;
  // With bonuses of 500, 300 and 800 by rising threshold, someone who has 500 is shown the 800
  // tier, as the 300 one would bring nothing more.
  return {
    joined,
    shift,
    bonus_rule: rule,
    bills_needed: rule ? Math.max(0, rule.min_bills - shift.bill_count) : 0,
    next_tier: rule?.tiers.find((tier) => tier.bonus_cents > shift.check_bonus_cents) ?? null,
  };
}
