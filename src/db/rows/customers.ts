import type { Major } from '../../rules/money.ts';

/** `customers` */
export interface CustomerRow {
  id: string;
  name: string;
  email: string | null;
  phone: string | null;
  country_code: string | null;
  address: string | null;
  notes: string | null;
  /** JSON text. */
  tag_counts: string | null;
  is_active: number;
  created_at: string;
  updated_at: string;
  /** Generated from `phone`; cannot be written. */
  phone_digits: string | null;
  birthday: string | null;
  loyalty_code: string | null;
  birthday_set_at: string | null;
  personal_discount_percent: number | null;
}

/** `customer_scans` */
export interface CustomerScanRow {
  id: number;
  customer_id: string;
  source: string;
  actor_user_id: string | null;
  created_at: string;
}

/** `customer_audit_log` */
export interface CustomerAuditRow {
  id: number;
  customer_id: string;
  actor_user_id: string | null;
  action: string;
  details_json: string | null;
  created_at: string;
}

/** `loyalty_ledger`. A movement of bonus money. The type gives the direction. */
export interface LoyaltyLedgerRow {
  id: number;
  customer_id: string;
  bill_id: number | null;
  type: 'credit' | 'debit';
  amount: Major;
  description: string | null;
  expires_at: string | null;
  created_at: string;
  updated_at: string;
}

/** `loyalty_stamp_events` */
export interface LoyaltyStampEventRow {
  id: number;
  customer_id: string;
  kind: 'earn' | 'redeem' | 'adjust';
  quantity: number;
  order_id: number | null;
  order_item_id: number | null;
  note: string | null;
  actor_user_id: string | null;
  created_at: string;
}

/** `loyalty_signup_sessions` */
export interface LoyaltySignupSessionRow {
  phone_e164: string;
  step: string;
  name: string | null;
  attempts: number;
  updated_at: string;
  last_card_sent_at: string | null;
}

/** `wallet_card_sync_queue`. Filled by triggers. Its times are ISO 8601. */
export interface WalletCardSyncQueueRow {
  customer_id: string;
  queued_at: string;
  /** Raised by every enqueue, so that a change made during a push stays queued. */
  rev: number;
  attempts: number;
  next_attempt_at: string;
  last_error: string | null;
}

/** `wallet_card_phone_tombstones`. A number that a customer gave up. Its time is ISO 8601. */
export interface WalletCardPhoneTombstoneRow {
  phone: string;
  removed_at: string;
}

/** `wallet_card_unlinked` */
export interface WalletCardUnlinkedRow {
  serial: string;
  remote_customer_id: string;
  reason: string;
  attempts: number;
  created_at: string;
  updated_at: string;
}
