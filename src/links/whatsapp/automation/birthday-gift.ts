/** A birthday gift is one full stamp card, at most once a customer and year. */
import { sql, sqlValue } from '../../../db/sql.ts';
import { creatorTag } from '../../../rules/whatsapp/automation-config.ts';
import { addStampAdjustment, stampsPerReward } from '../../../shop/customers/stamps/balances.ts';
import { getStampSettings } from '../../../shop/settings/loyalty.ts';

const GIVER = creatorTag('birthday');
const GIFT_EVENTS = "loyalty_stamp_events WHERE customer_id = ? AND kind = 'adjust' AND note = ?";

const noteOf = (year: string) => `Birthday gift ${year}`;

export function grantBirthdayGift(customerId: string, year: string): 'off' | 'existing' | 'granted' {
  const card = getStampSettings();
  if (!card.enabled) return 'off';
  if (sqlValue<1>(`SELECT 1 FROM ${GIFT_EVENTS}`).get(customerId, noteOf(year))) return 'existing';
  addStampAdjustment({ customerId, quantity: stampsPerReward(card), note: noteOf(year), actorUserId: GIVER });
  return 'granted';
}

export function revokeBirthdayGift(customerId: string, year: string): void {
  sql(`DELETE FROM ${GIFT_EVENTS} AND actor_user_id = ?`).run(customerId, noteOf(year), GIVER);
}
