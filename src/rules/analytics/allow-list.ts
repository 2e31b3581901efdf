/** Everything that may reach the analytics service. What is not named here is dropped. */
import { isOneOf } from '../fields.ts';

const POSTHOG_CAPTURE_POINTS = [
  'uncaughtException',
  'unhandledRejection',
  'renderer-autocapture',
  'screen-error-boundary',
  'api-5xx',
] as const;

export type PostHogCapturePoint = (typeof POSTHOG_CAPTURE_POINTS)[number];

export function isPostHogCapturePoint(value: unknown): value is PostHogCapturePoint {
  return isOneOf(POSTHOG_CAPTURE_POINTS, value);
}

export const POSTHOG_USAGE_EVENTS = [
  'app_launch',
  'daily_ping',
  'feature_used',
  'setup_completed',
  'first_order_created',
  'first_bill_paid',
];

export const POSTHOG_USAGE_PROPERTY_KEYS = [
  'feature',
  'action',
  'check_count',
  'setup_profile',
  'service_model',
  'business_type',
  'hours_since_setup',
  'backfilled',
  'country',
  'currency',
  'language',
  'kds_enabled',
  'orders_24h',
  'orders_dine_in_24h',
  'orders_takeaway_24h',
  'orders_delivery_24h',
  'orders_online_24h',
  'orders_cancelled_24h',
  'bills_paid_24h',
  'staff_with_orders_24h',
  'active_staff_count',
  'products_count',
  'tables_count',
  'customers_count',
  'printers_count',
  'kitchen_stations_count',
];

export const POSTHOG_PERSON_KEYS = [
  'email',
  'country',
  'currency',
  'language',
  'service_model',
  'kds_enabled',
  'app_version',
  'platform',
  'run_mode',
  'install_source',
  'store_ref',
  'environment',
  'release_channel',
];

const POSTHOG_SUPER_KEYS = [
  'app_version',
  'platform',
  'run_mode',
  'install_source',
  'store_ref',
  'environment',
  'release_channel',
  'install_ref',
];

/** Staff appear only as properties of the screens' events, never as separate users in the analytics service. */
const POSTHOG_STAFF_KEYS = ['staff_role', 'staff_ref'];

/** Accepted on every usage, page-view and exception event. */
export const CONTEXT_KEYS = [
  ...POSTHOG_SUPER_KEYS,
  ...POSTHOG_STAFF_KEYS,
  'token',
  'distinct_id',
  '$lib',
  '$lib_version',
  '$os',
  '$os_version',
  '$browser',
  '$browser_version',
  '$device_type',
  '$screen_height',
  '$screen_width',
  '$viewport_height',
  '$viewport_width',
  '$timezone',
  '$session_id',
  '$window_id',
  '$pageview_id',
  '$insert_id',
  '$geoip_disable',
  '$process_person_profile',
];

export const PAGE_VIEW_KEYS = ['screen', 'settings_tab', 'repeat_views'];

export const API_FAILURE_KEYS = ['http_method', 'http_route', 'http_status'];

/** These are sent only at the "full" level. */
export const ACCOUNT_KEYS = ['email', 'store_ref'];

/** These link an event to a store, a member of staff or a device. */
export const OPAQUE_REFERENCE_KEYS = ['store_ref', 'staff_ref', 'install_ref'];
