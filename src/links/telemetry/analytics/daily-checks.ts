import { getSettingValue, settingOr, upsertSetting } from '../../../db/settings/settings-store.ts';
import { sqlValue } from '../../../db/sql.ts';
import { ago, now, parseDbTimestamp } from '../../../db/timestamps.ts';
import { HOUR_MS } from '../../../rules/durations.ts';
import type { Fields } from '../../../rules/fields.ts';
import { ORDER_TYPES } from '../../../rules/orders/item-statuses.ts';
import { DAILY_PING_MIN_GAP_MS, isDailyPingDue } from '../daily-ping.ts';
import { withAnalytics } from './client.ts';
import { capturePostHogUsage } from './events.ts';
import { findFirstUser } from './identity.ts';
import { readStoreProperties } from './properties.ts';

const RECENT_ORDERS = 'FROM orders WHERE created_at >= @since';

const USAGE_COUNTS: Readonly<Record<string, string>> = {
  orders_24h: `COUNT(*) ${RECENT_ORDERS}`,
  ...Object.fromEntries(
    ORDER_TYPES.map((type) => [`orders_${type}_24h`, `COUNT(*) ${RECENT_ORDERS} AND type = '${type}'`]),
  ),
  orders_cancelled_24h: `COUNT(*) ${RECENT_ORDERS} AND status = 'cancelled'`,
  bills_paid_24h: 'COUNT(*) FROM bills WHERE paid_at >= @since',
  staff_with_orders_24h: `COUNT(DISTINCT user_id) ${RECENT_ORDERS}`,
  active_staff_count: 'COUNT(*) FROM users WHERE is_active = 1',
  products_count: 'COUNT(*) FROM products',
  tables_count: 'COUNT(*) FROM tables',
  customers_count: 'COUNT(*) FROM customers',
  printers_count: 'COUNT(*) FROM printers',
  kitchen_stations_count: 'COUNT(*) FROM kitchen_stations',
};

const MILESTONES = {
  first_order_created: 'SELECT MIN(created_at) FROM orders',
  first_bill_paid: 'SELECT MIN(paid_at) FROM bills',
};

/** Both keep their state in the settings, and count an event as sent whether or not it arrives. */
export function runPostHogDailyChecks(): void {
  for (const check of [maybeSendPostHogDailyPing, checkPostHogMilestones]) {
    withAnalytics((_send, { level }) => level !== 'off' && check());
  }
}

function maybeSendPostHogDailyPing(): void {
  if (!isDailyPingDue('posthog_last_daily_ping_at')) return;
  capturePostHogUsage('daily_ping', readDailyUsageSummary());
  upsertSetting('posthog_last_daily_ping_at', now());
}

function readDailyUsageSummary(): Fields {
  const since = ago(DAILY_PING_MIN_GAP_MS);
  const counts = Object.entries(USAGE_COUNTS).flatMap(([key, query]) => {
    try {
      return [[key, sqlValue<number>(`SELECT ${query}`).get({ since })]];
    } catch {
      return [];
    }
  });
  return { ...Object.fromEntries(counts), ...readStoreProperties() };
}

function checkPostHogMilestones(): void {
  if (!getSettingValue('posthog_milestones_since')) upsertSetting('posthog_milestones_since', now());
  const watchedSince = parseDbTimestamp(getSettingValue('posthog_milestones_since')).getTime();
  const setUpAt = parseDbTimestamp(findFirstUser()?.created_at).getTime();
  const sent = settingOr('posthog_milestones_sent', '').split(',').filter(Boolean);

  for (const [name, query] of Object.entries(MILESTONES)) {
    const time = sent.includes(name) ? null : sqlValue<string | null>(query).get();
    if (!time) continue;
    const reachedAt = parseDbTimestamp(time).getTime();
    capturePostHogUsage(name, {
      ...(reachedAt >= setUpAt && { hours_since_setup: Math.round(((reachedAt - setUpAt) / HOUR_MS) * 10) / 10 }),
      ...(reachedAt < watchedSince && { backfilled: true }),
    });
    sent.push(name);
    upsertSetting('posthog_milestones_sent', sent.join(','));
  }
}
