import {
  defaultLanguagePolicySettingJson,
  LANGUAGE_POLICY_SETTING_KEYS,
} from '../../print/labels/language-settings.ts';
import { CUSTOM_CHARGES_SETTING_KEY } from '../../rules/charges/definitions.ts';

/** Masked in lists, and never read one by one. */
export const SENSITIVE_SETTING_KEYS: ReadonlySet<string> = new Set([
  'mobile_pairing_code',
  'jwt_secret',
  'cloud_api_key',
  'cloud_device_secret',
  'cloud_deletion_status_token',
  'cloud_last_error',
  'posthog_project_token',
  'posthog_host',
]);

/** Left out of lists, and never read one by one: each link shows its own state under its own permission. */
export function isPrivateIntegrationSettingKey(key: string): boolean {
  return /^(google_drive|telegram|wallet_card)_/.test(key) || key === 'whatsapp_automation_config';
}

/** What a read answers for a key that has no row. */
export const OPTIONAL_SETTING_DEFAULTS: Readonly<Record<string, string>> = {
  bill_template: 'classic',
  bill_footer_message: '',
  bill_show_logo: 'false',
  receipt_logo: '',
  receipt_logo_raster: '',
  printer_trim_decimals: 'false',
  pos_order_types: 'dine_in,takeaway,delivery,online',
  pos_default_order_type: 'dine_in',
  cashier_pos_only: 'false',
  auto_print_kot: 'false',
  printer_use_unicode: 'false',
  printer_arabic_shaping: 'false',
  split_checks_enabled: 'false',
  card_transaction_id_required: 'false',
  multi_counter_enabled: 'false',
  bill_language_policy: defaultLanguagePolicySettingJson(),
  kot_language_policy: defaultLanguagePolicySettingJson(),
  currency_display: 'rial',
  number_digits: 'locale',
  calendar: 'locale',
  theme_mode: 'system',
  orders_layout: 'split',
  pos_category_sort: 'saved',
  pos_item_sort: 'saved',
};

/** The switches for what a bill shows, which the business, printing and by-key routes all write. */
export const BILL_CONTENT_KEYS = [
  'bill_show_name',
  'bill_show_address',
  'bill_show_phone',
  'bill_show_tax_id',
  'bill_show_tax_breakdown',
  'bill_show_customer_name',
  'bill_show_customer_phone',
  'bill_show_table_number',
];

const ALLOWED_WILDCARD_KEYS: ReadonlySet<string> = new Set([
  // Business profile and region
  'business_name',
  'timezone',
  'currency',
  'country',
  'state_code',
  'business_address',
  'business_phone',
  'language',
  'currency_display',
  'number_digits',
  'calendar',
  // Service, payment and cash rules
  'billing_type',
  'tables_required',
  'require_kitchen_delivered_before_settlement',
  'split_checks_enabled',
  'card_transaction_id_required',
  'multi_counter_enabled',
  'require_open_shift',
  'cash_handover_at_close',
  // Tax and loyalty switches
  'tax_registered',
  'tax_scheme',
  'taxes_enabled',
  'loyalty_enabled',
  // Bills, printing and the cash drawer
  ...BILL_CONTENT_KEYS,
  'bill_template',
  'bill_footer_message',
  'printer_method',
  'paper_size',
  'printer_trim_decimals',
  'cash_drawer_pulse_enabled',
  'cash_drawer_pulse_methods',
  'kot_printing_enabled',
  ...LANGUAGE_POLICY_SETTING_KEYS,
  // Kitchen and table terminals
  'kds_enabled',
  'kds_default_view',
  'server_app_enabled',
  'server_app_bill_printing_enabled',
  // Privacy choices
  'telemetry_enabled',
  'diagnostics_consent',
  'diagnostics_transmission_enabled',
  // Screens
  'theme_mode',
  'orders_layout',
  'pos_category_sort',
  'pos_item_sort',
  'pos_order_types',
  'pos_default_order_type',
  'cashier_pos_only',
]);

/** Keys whose values only their own route can check. They stay refused even if someone adds them to the list above. */
const DEDICATED_SETTING_KEYS: ReadonlySet<string> = new Set([CUSTOM_CHARGES_SETTING_KEY]);

/** The screens note under these keys that a tax pack was asked for a country; nothing here reads them. */
const TAX_PLUGIN_REQUEST_KEY = /^tax_plugin_request:[A-Z]{2}$/;

/** Whether a setting may be written by its key. */
export function isAllowedWildcardKey(key: string): boolean {
  return !DEDICATED_SETTING_KEYS.has(key) && (ALLOWED_WILDCARD_KEYS.has(key) || TAX_PLUGIN_REQUEST_KEY.test(key));
}
