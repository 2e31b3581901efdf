/** `cloud_sync_outbox` */
export interface CloudSyncOutboxRow {
  id: string;
  event_type: string;
  entity_type: string | null;
  entity_id: string | null;
  payload: string;
  /**
   * A row that is being sent has a state of its own, so a query for 'pending' alone does not pick
   * it up a second time. It also means that a row left in 'sending' is not found by such a query.
   */
  status: 'pending' | 'sending' | 'delivered' | 'failed';
  attempt_count: number;
  /**
   * In SQL a comparison with null is not true. A due check such as `next_attempt_at <= now` passes
   * over rows with null here unless it asks for them separately.
   */
  next_attempt_at: string | null;
  last_error: string | null;
  delivered_at: string | null;
  created_at: string;
  updated_at: string;
}

/** `support_ticket_outbox` */
export interface SupportTicketOutboxRow {
  client_ticket_id: string;
  payload: string;
  status: 'pending' | 'sending' | 'delivered' | 'failed';
  support_code: string | null;
  attempt_count: number;
  next_attempt_at: string | null;
  last_error: string | null;
  created_at: string;
  updated_at: string;
  delivered_at: string | null;
}

/** `store_diagnostics_outbox` */
export interface StoreDiagnosticsOutboxRow {
  event_id: string;
  payload: string;
  status: 'pending' | 'sending' | 'delivered' | 'failed';
  attempt_count: number;
  next_attempt_at: string | null;
  last_error: string | null;
  created_at: string;
  updated_at: string;
  delivered_at: string | null;
  transport: string;
  /**
   * A flag apart from `status`, so 'failed' does not tell by itself whether the failure is
   * permanent.
   */
  permanent_failure: number;
}

/** `local_diagnostics` */
export interface LocalDiagnosticRow {
  id: number;
  event_code: string;
  severity: string;
  error_class: string;
  signature: string;
  summary: string;
  metadata_json: string | null;
  occurred_at: string;
  created_at: string;
}

/** `diagnostics_hourly_aggregates`. The window and the occurrence times are ISO 8601 without milliseconds. */
export interface DiagnosticsHourlyAggregateRow {
  aggregate_key: string;
  capture_point: string;
  reason_code: string;
  classification: 'expected_rejection' | 'unexpected_failure';
  operation: string;
  stage: string;
  outcome: 'not_applied' | 'applied' | 'partial' | 'unknown' | 'not_applicable';
  /**
   * Text of one fixed format sorts in time order, but mixed formats do not. With milliseconds,
   * "10:00:00.500Z" sorts before "10:00:00Z", because "." comes before "Z".
   */
  window_start: string;
  count: number;
  first_occurred_at: string;
  last_occurred_at: string;
  app_version: string;
  app_build: string;
  platform: 'win32' | 'darwin' | 'linux' | 'unknown';
  examples_json: string;
  facts_json: string;
  updated_at: string;
}

/** `diagnostics_delivery_gaps` */
export interface DiagnosticsDeliveryGapRow {
  reason_code: 'queue_eviction' | 'permanent_rejection' | 'invalid_ack' | 'report_id_mismatch' | 'local_retention';
  count: number;
  first_occurred_at: string;
  last_occurred_at: string;
  updated_at: string;
}

/** `whatsapp_messages` */
export interface WhatsappMessageRow {
  id: number;
  bill_id: number | null;
  customer_id: string | null;
  phone_e164: string;
  direction: 'outbound' | 'inbound';
  kind: 'bill_receipt' | 'manual_reply' | 'auto_followup' | 'z_report' | 'daily_sales_report';
  /**
   * Each status has a time column of its own further down, from `queued_at` to `failed_at`. Only
   * `queued_at` cannot be null, so a new status needs a new nullable column to keep the pattern.
   */
  status: 'queued' | 'seen' | 'typing' | 'sent' | 'delivered' | 'read' | 'failed';
  body: string;
  external_message_id: string | null;
  error: string | null;
  queued_at: string;
  seen_at: string | null;
  typing_at: string | null;
  sent_at: string | null;
  delivered_at: string | null;
  read_at: string | null;
  failed_at: string | null;
  created_by_user_id: string | null;
  cash_closure_id: number | null;
}

/** `whatsapp_blocklist` */
export interface WhatsappBlocklistRow {
  phone_e164: string;
  reason: string | null;
  blocked_at: string;
  blocked_by_user_id: string | null;
}

/** `whatsapp_deferred_sends` */
export interface WhatsappDeferredSendRow {
  id: number;
  phone_e164: string;
  customer_id: string | null;
  bill_id: number | null;
  rule_key: string;
  body: string;
  not_before: string;
  created_at: string;
}

/** `telegram_outbox` */
export interface TelegramOutboxRow {
  id: number;
  kind: 'low_stock' | 'shift_close' | 'test';
  dedupe_key: string | null;
  payload: string;
  /**
   * Unlike the outboxes above there is no 'sending' state, so the status cannot tell a row that is
   * being sent from one that waits.
   */
  status: 'pending' | 'sent' | 'failed';
  attempts: number;
  parts_sent: number;
  /**
   * Not nullable, unlike its namesakes in the other outboxes, so a due check needs no case for
   * null.
   */
  next_attempt_at: string;
  last_error: string | null;
  created_at: string;
  sent_at: string | null;
}

/** `telegram_low_stock_alerts`. Remembers that an item was reported as low, until it recovers. */
export interface TelegramLowStockAlertRow {
  /**
   * Needed together with `item_id`: the id alone does not say whether it belongs to a supply, a
   * product or a variant.
   */
  item_kind: 'supply' | 'product' | 'variant';
  item_id: string;
  alerted_at: string;
  outbox_id: number | null;
}
