/** The closed lists from which the facts of a failure record take their values. */

export const NETWORK_FAILURE_CLASSES = [
  'timeout',
  'dns',
  'connection_refused',
  'offline',
  'unreachable',
  'invalid_response',
  'unknown',
] as const;

/**
 * Used by the printing rows of the registry and by the client's print events. A class added here
 * also needs a sentence in the print failure reasons, unless it is unknown.
 */
export const PRINT_FAILURE_CLASSES = [
  'not_configured',
  'offline',
  'needs_attention',
  'queue_unavailable',
  'spooler_error',
  'driver_error',
  'permission_denied',
  'timeout',
  'write_error',
  'unsupported',
  'unknown',
] as const;

/**
 * Optional in the printing rows, so a failure can be recorded without it.
 */
export const PRINT_CONNECTION_TYPES = ['network', 'usb', 'webusb', 'unknown'] as const;

/**
 * Shared by the discount of a bill and the discount of an order, so a code added for one is
 * accepted for the other.
 */
export const DISCOUNT_DISPLAY_CODES = [
  'invalid_type',
  'invalid_value',
  'disabled',
  'type_disabled',
  'limit_exceeded',
  'order_not_discountable',
  'bill_not_discountable',
  'split_check',
  'refunded',
  'paid',
  'below_collected_funds',
] as const;

/**
 * Two codes that the till shows for payments are missing here on purpose:
 * card_transaction_id_required is recorded as payment_input_invalid, and day_already_closed is
 * left out of the facts. Without payment_input_invalid in this list, the first of them would void
 * the whole record.
 */
export const PAYMENT_DISPLAY_CODES = [
  'transaction_reference_used',
  'transaction_reference_reused',
  'bill_refunded',
  'bill_already_paid',
  'payment_exceeds_balance',
  'customer_mismatch',
  'customer_unavailable',
  'wallet_customer_required',
  'amount_required',
  'non_cash_exceeds_balance',
  'cash_reference_zero_applied',
  'wallet_insufficient',
  'kitchen_undelivered',
  'idempotency_conflict',
  'payment_method_unavailable',
  'payment_input_invalid',
  'cash_session_required',
] as const;

/**
 * The display code is optional: a refused charge without one is still recorded, but one with an
 * unlisted code is not.
 */
export const BILL_CHARGE_DISPLAY_CODES = [
  'charge_required',
  'bill_not_found',
  'split_check',
  'bill_paid',
  'bill_refunded',
  'order_not_found',
  'order_cancelled',
  'charge_unavailable',
  'order_type_unsupported',
  'change_required',
  'invalid_change_type',
  'charge_not_waivable',
  'charge_always_applied',
] as const;

/**
 * A refund refused with day_already_closed is recorded without a code, because that code is mapped
 * to none for refunds.
 */
export const REFUND_DISPLAY_CODES = [
  'bill_id_required',
  'order_item_id_invalid',
  'amount_required',
  'amount_invalid',
  'reason_too_long',
  'approver_required',
  'approver_conflict',
  'idempotency_key_invalid',
  'bill_unavailable',
  'order_unavailable',
  'idempotency_conflict',
  'refund_window_expired',
  'item_unavailable',
  'item_bill_mismatch',
  'split_item_unallocated',
  'split_item_partial',
  'item_status_ineligible',
  'item_amount_mismatch',
  'method_required',
  'wallet_disabled',
  'wallet_customer_required',
  'nothing_to_refund',
  'amount_exceeds_refundable',
  'approver_pin_required',
  'pin_rate_limited',
  'approver_pin_invalid',
  'cash_session_required',
] as const;

/**
 * Opening and closing a session share the reason code cash.session_rejected, so the capture point
 * decides which of the two lists applies.
 */
export const CASH_SESSION_OPEN_DISPLAY_CODES = [
  'opening_float_invalid',
  'session_already_open',
  'day_already_closed',
] as const;

/**
 * A code from the opening list, such as session_already_open, voids the record of a failed close.
 */
export const CASH_SESSION_CLOSE_DISPLAY_CODES = [
  'session_id_invalid',
  'counted_cash_invalid',
  'handover_not_enabled',
  'session_unavailable',
  'session_already_closed',
  'session_owner_required',
  'unpaid_bills_remaining',
] as const;

/**
 * Creating and voiding a movement share the reason code cash.movement_rejected but not their
 * codes: amount_invalid is valid only here.
 */
export const CASH_MOVEMENT_CREATE_DISPLAY_CODES = [
  'business_date_invalid',
  'future_business_date',
  'movement_type_invalid',
  'amount_invalid',
  'reason_required',
  'reason_invalid',
  'reason_too_long',
  'cash_session_required',
  'day_already_closed',
  'opening_float_exists',
] as const;

/**
 * The three reason codes and day_already_closed also stand in the list for creating a movement.
 * The lists are separate, so a renamed code must be changed in both.
 */
export const CASH_MOVEMENT_VOID_DISPLAY_CODES = [
  'movement_id_invalid',
  'reason_required',
  'reason_invalid',
  'reason_too_long',
  'movement_unavailable',
  'movement_already_voided',
  'day_already_closed',
] as const;

/**
 * Here day_already_closed is a listed value and is recorded as it stands, unlike for payments and
 * refunds.
 */
export const CASH_DAY_CLOSE_DISPLAY_CODES = [
  'business_date_invalid',
  'future_business_date',
  'amount_invalid',
  'notes_too_long',
  'day_already_closed',
  'opening_float_mismatch',
  'open_shift_blocks_day_close',
] as const;

/**
 * Covers only refusals. Missing permission state and storage failures have capture points of their
 * own, which take no facts.
 */
export const KDS_ITEM_STATUS_DISPLAY_CODES = [
  'invalid_status',
  'expected_status_invalid',
  'action_permission_denied',
  'user_inactive',
  'station_unassigned',
  'item_voided',
  'item_immutable',
  'item_terminal',
  'category_scope_denied',
  'station_scope_denied',
  'orphaned_order',
  'status_conflict',
  'item_unavailable',
] as const;

/**
 * Recorded as validation_code, which is required: a recipe rejection without one of these values
 * gives no record.
 */
export const RECIPE_VALIDATION_CODES = [
  'product_missing',
  'items_missing',
  'supply_id_missing',
  'duplicate_supply',
  'supply_missing',
  'quantity_invalid',
  'unit_invalid',
  'yield_invalid',
] as const;

/**
 * Creating and updating staff share the reason code staff.input_rejected but not the list:
 * required_fields is valid only here and email_missing only for an update.
 */
export const STAFF_CREATE_VALIDATION_CODES = [
  'required_fields',
  'email_invalid',
  'password_policy',
  'role_invalid',
  'station_list_invalid',
  'station_role_mismatch',
  'pin_role_mismatch',
  'pin_invalid',
  'station_unavailable',
] as const;

export const STAFF_UPDATE_VALIDATION_CODES = [
  'status_change_requires_action',
  'role_invalid',
  'role_change_forbidden',
  'pin_role_mismatch',
  'pin_invalid',
  'email_missing',
  'email_invalid',
  'password_policy',
] as const;

/**
 * Recorded under the fact name action, not validation_code, when access to a staff member is
 * denied.
 */
export const STAFF_TARGET_ACTIONS = [
  'create_target',
  'update_privileged',
  'role_change',
  'deactivate_privileged',
  'reactivate_privileged',
] as const;

/**
 * Serves both the creation and the update of a customer.
 */
export const CUSTOMER_VALIDATION_CODES = ['name_required', 'phone_invalid', 'address_invalid'] as const;

export const CATEGORY_VALIDATION_CODES = ['name_required', 'addon_group_ids_invalid'] as const;

/**
 * Applies to deletion only; saving a category has its own list, and a parent cycle found there has
 * its own capture point.
 */
export const CATEGORY_DELETE_CODES = [
  'requires_resolution',
  'action_invalid',
  'target_invalid',
  'target_cycle',
  'self_target',
] as const;

export const AUTHORIZATION_INPUT_CODES = ['invalid_role', 'invalid_overrides', 'missing_revision'] as const;

/**
 * Serves creation and update alike. Stock changes use the shorter list below, under another reason
 * code.
 */
export const PRODUCT_VALIDATION_CODES = [
  'required_fields',
  'numeric_fields',
  'weighted_fields',
  'cashback_invalid',
  'tax_behavior_invalid',
  'tax_category_invalid',
  'image_url_invalid',
  'inventory_link_invalid',
  'category_invalid',
  'dietary_tags_invalid',
  'variants_invalid',
  'barcode_conflict',
  'addon_groups_invalid',
] as const;

export const PRODUCT_STOCK_VALIDATION_CODES = ['action_required', 'action_invalid', 'quantity_invalid'] as const;

/**
 * Covers the supply itself and its movements, because both are rejected at one capture point.
 */
export const SUPPLY_VALIDATION_CODES = [
  'name_required',
  'name_too_long',
  'unit_invalid',
  'quantity_invalid',
  'threshold_invalid',
  'movement_reason_required',
  'movement_reason_too_long',
  'movement_type_invalid',
  'movement_quantity_invalid',
  'movement_zero',
  'movement_negative',
] as const;

/**
 * Required for the general date range row; the financial summary has a row of its own that accepts
 * no facts.
 */
export const REPORT_RANGE_CODES = ['invalid_format', 'reversed_range', 'date_and_range_conflict'] as const;

/**
 * The values invalid_ack and report_id_mismatch are spelled like the dispositions given for a
 * collector's answer. The reason is required beside the number of lost reports.
 */
export const DIAGNOSTICS_GAP_REASONS = [
  'queue_eviction',
  'permanent_rejection',
  'invalid_ack',
  'report_id_mismatch',
  'local_retention',
] as const;
