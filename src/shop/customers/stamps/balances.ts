import type { LoyaltyStampEventRow } from '../../../db/rows/customers.ts';
import { insertRow, one, sql } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { getStampSettings, type StampSettings } from '../../settings/loyalty.ts';
import { EVENT_IS_ACTIVE, EVENTS_WITH_SALES, giftReservationCutoff } from './standing.ts';

const NET_STAMPS = "TOTAL(CASE e.kind WHEN 'redeem' THEN -e.quantity ELSE e.quantity END)";

export interface StampCount {
  balance: number;
  rewardsAvailable: number;
  /** Stamps toward the next gift. */
  progress: number;
}

export interface StampBalance extends StampCount {
  enabled: boolean;
  rewardEvery: number;
  stampsPerReward: number;
  /** Stamps spent beyond what the customer has, because a sale that earned them was undone. */
  owed: number;
  totalEarned: number;
  /** Gifts, not stamps. */
  totalRedeemed: number;
}

/** If every sixth item is a gift, the gift costs five stamps. */
export function stampsPerReward(settings: StampSettings): number {
  return settings.rewardEvery - 1;
}

/** Counted whether the card is on or off. */
export function getStampBalance(customerId: string, settings = getStampSettings()): StampBalance {
  const { net, ...totals } = one(
    sql<{ net: number; totalEarned: number; totalRedeemed: number }>(
      `SELECT ${NET_STAMPS} AS net, TOTAL(e.quantity) FILTER (WHERE e.kind = 'earn') AS totalEarned,
         COUNT(*) FILTER (WHERE e.kind = 'redeem') AS totalRedeemed
       FROM ${EVENTS_WITH_SALES} WHERE e.customer_id = @customerId AND ${EVENT_IS_ACTIVE}`,
    ).get({ customerId, cutoff: giftReservationCutoff() }),
  );
  return {
    enabled: settings.enabled,
    rewardEvery: settings.rewardEvery,
    stampsPerReward: stampsPerReward(settings),
    ...countOf(net, settings),
    owed: Math.max(0, -net),
    ...totals,
  };
}

/** Of these customers, or of all for null, in one query. A customer without active events is absent. */
export function getStampBalances(
  customerIds: readonly string[] | null,
  settings = getStampSettings(),
): Map<string, StampCount> {
  const isListed = customerIds ? 'e.customer_id IN (SELECT value FROM json_each(@ids))' : '1';
  const rows = sql<{ customer_id: string; net: number }>(
    `SELECT e.customer_id, ${NET_STAMPS} AS net FROM ${EVENTS_WITH_SALES}
     WHERE ${isListed} AND ${EVENT_IS_ACTIVE} GROUP BY e.customer_id`,
  ).all({ ids: JSON.stringify(customerIds), cutoff: giftReservationCutoff() });
  return new Map(rows.map((row) => [row.customer_id, countOf(row.net, settings)]));
}

function countOf(net: number, settings: StampSettings): StampCount {
  const balance = Math.max(0, net);
  const price = stampsPerReward(settings);
  return { balance, rewardsAvailable: Math.floor(balance / price), progress: balance % price };
}

/** Stamps given or taken outside any sale, which therefore always count. Gives the event's id. */
export function addStampAdjustment(adjustment: {
  customerId: string;
  quantity: number;
  note?: string | null;
  actorUserId?: string | null;
}): number {
  return insertRow<LoyaltyStampEventRow>('loyalty_stamp_events', {
    customer_id: adjustment.customerId,
    kind: 'adjust',
    quantity: adjustment.quantity,
    note: adjustment.note,
    actor_user_id: adjustment.actorUserId,
    created_at: now(),
  });
}
