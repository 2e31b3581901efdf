/** What never leaves in an export, and is never taken from one. */

export const REDACTED = '[REDACTED]';

/**
 * A replacing import leaves the stored rows of these keys in place, and skips an incoming one
 * whose value is `REDACTED`.
 */
export const EXPORT_SETTINGS_REDACT: readonly string[] = [
  'jwt_secret',
  'cloud_api_key',
  'cloud_device_secret',
  'cloud_pos_hash',
  'mobile_pairing_code',
  'mobile_pairing_code_expires_at',
  'cloud_deletion_status_token',
  'cloud_last_error',
  'wallet_card_key',
];

/**
 * One non-null value in any of these, on any user row, makes an import need the master PIN.
 */
export const USER_REDACT_COLS: readonly string[] = ['password', 'pin', 'pin_hash', 'login_pin_hash'];

/**
 * An import passes over these even when replacing, so their live rows are not emptied.
 */
export const EXPORT_EXCLUDE_TABLES: readonly string[] = [
  'cloud_sync_outbox',
  'support_ticket_outbox',
  'store_diagnostics_outbox',
  'diagnostics_hourly_aggregates',
  'diagnostics_delivery_gaps',
  'local_diagnostics',
  'kds_pairing_tokens',
  'customer_display_tokens',
];
