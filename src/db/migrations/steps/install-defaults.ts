/*
 * Fills the settings table with starting values for a new installation and prepares cloud sync.
 * seedInstallDefaults writes the general list and then calls seedCloudSyncDefaults, which is
 * exported so that it can also run alone. Values are strings throughout, and flags come in two
 * forms: four cloud switches use "1" and "0", the others "true" and "false".
 */
import type { Database } from 'better-sqlite3';
import { DEFAULT_CLOUD_SERVER_URL } from '../../../platform/maker-services.ts';
import { newDeviceSecret, posHashOf } from '../../settings/cloud-defaults.ts';
import { now } from '../../timestamps.ts';
import { ensureSetting, seedSettings } from '../setting-edits.ts';
import { stepLog } from '../step-log.ts';
import { CLOUD_SYNC_OUTBOX } from './outboxes.ts';

/**
 * Stored as one settings value, with the names separated by commas and no spaces.
 */
export const TELEMETRY_SCOPE =
  'usage_stats,country,app_version,platform,session_duration,feature_usage,error_diagnostics';

/** Country, currency and time zone are left out on purpose: only first-run setup may choose them. */
const INSTALL_DEFAULTS = {
  business_name: '',
  business_type: 'restaurant',
  business_day_start_time: '00:00',
  require_open_shift: 'false',
  stale_session_days: '7',
  address: '',
  phone: '',
  email: '',
  business_address: '',
  business_phone: '',
  instagram_handle: '',
  receipt_logo: '',
  receipt_logo_raster: '',
  tax_registered: 'false',
  tax_registration_number: '',
  state_code: '',
  tax_scheme: 'regular',
  taxes_enabled: 'false',
  billing_type: 'postpaid',
  tables_required: 'true',
  service_model: 'finedine',
  setup_profile: '',
  custom_charges: '[]',
  cloud_server_url: DEFAULT_CLOUD_SERVER_URL,
  cloud_connected: 'false',
  cloud_sync_enabled: '1',
  cloud_orders_enabled: '0',
  cloud_reports_enabled: '1',
  cloud_command_polling_enabled: '1',
  cloud_registration_status: 'unregistered',
  anonymous_data_consent: 'true',
  telemetry_enabled: 'true',
  telemetry_scope: TELEMETRY_SCOPE,
  diagnostics_consent: 'true',
  kds_enabled: 'true',
  require_kitchen_delivered_before_settlement: 'false',
  server_app_enabled: 'true',
  kot_printing_enabled: 'true',
  server_app_bill_printing_enabled: 'false',
  printer_trim_decimals: 'false',
  bill_template: 'classic',
  bill_footer_message: '',
  bill_show_logo: 'false',
  bill_show_name: 'true',
  bill_show_address: 'true',
  bill_show_phone: 'true',
  bill_show_tax_id: 'false',
  bill_show_tax_breakdown: 'true',
  bill_show_customer_name: 'true',
  bill_show_customer_phone: 'true',
  bill_delivery_show_customer_phone_always: 'true',
  bill_show_table_number: 'true',
  order_number_prefix: 'ORD',
  order_number_include_date: 'true',
  order_number_reset_daily: 'true',
  invoice_number_prefix: 'INV',
  invoice_number_include_period: 'true',
  invoice_number_reset_period: 'daily',
  invoice_financial_year_start_month: '4',
  invoice_financial_year_start_day: '1',
};

export function seedInstallDefaults(db: Database): void {
  seedSettings(db, INSTALL_DEFAULTS);
  seedCloudSyncDefaults(db);
  stepLog.info('[DB] Install defaults loaded; first-run setup pending');
}

/**
 * Also creates the sync outbox table, so a database that never had the install defaults gets both
 * the table and its settings from this one call.
 */
export function seedCloudSyncDefaults(db: Database): void {
  db.exec(CLOUD_SYNC_OUTBOX);
  ensureSetting(db, 'cloud_server_url', () => DEFAULT_CLOUD_SERVER_URL);
  // These six values also appear in INSTALL_DEFAULTS, and so does the server address above. Change
  // both places together, or the starting values will depend on which function ran first.
  seedSettings(db, {
    cloud_sync_enabled: '1',
    cloud_orders_enabled: '0',
    cloud_reports_enabled: '1',
    cloud_command_polling_enabled: '1',
    cloud_connected: 'false',
    cloud_registration_status: 'unregistered',
  });
  // The secret has to come before the hash: the hash is computed from the value ensureSetting
  // returns, so that the two stored settings belong together.
  const secret = ensureSetting(db, 'cloud_device_secret', newDeviceSecret);
  ensureSetting(db, 'cloud_pos_hash', () => posHashOf(secret));
  seedSettings(db, { cloud_device_created_at: now() });
}
