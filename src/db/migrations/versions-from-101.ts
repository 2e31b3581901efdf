/*
 * Holds the steps from version 101 on, covering diagnostics, purchasing, scheduled and offline
 * orders, loyalty, payroll and wallet cards. As in the earlier lists, entries are inert until
 * their `up` function is called with an open connection. New columns mostly get defaults that
 * leave existing rows behaving as before, and new features are usually seeded as switched off.
 * Version 122 differs in that it runs three entries of this same list again, found by name through
 * repeatStep, so those names are looked up at run time and are more than labels.
 */
import type { Database } from 'better-sqlite3';
import type { Migration } from './migration.ts';
import { addColumns } from './schema-edits.ts';
import { seedSettings } from './setting-edits.ts';
import { EXPENSES } from './steps/cash.ts';
import { DIAGNOSTICS_AGGREGATES } from './steps/diagnostics.ts';
import { addLoyaltySafeguards, CARD_SCANS, SIGNUP_SESSIONS, STAMP_EVENTS } from './steps/loyalty.ts';
import { TELEGRAM_OUTBOX } from './steps/outboxes.ts';
import { PAYROLL_ATTENDANCE, PAYROLL_PAYOUTS, PAYROLL_RATES } from './steps/payroll.ts';
import { addAddonStock } from './steps/product-stock.ts';
import { COUNTERS, OFFLINE_SALE_INDEX, PRICE_OVERRIDE_INDEX, RELEASE_DUE_INDEX } from './steps/sales.ts';
import { SEARCH_INDEXES } from './steps/search-indexes.ts';
import { settleDiagnosticsSwitches } from './steps/setting-rewrites.ts';
import { CUSTOMER_DISPLAY_TOKENS } from './steps/staff.ts';
import { addIngredientCosts, addPurchaseCategory, addPurchasing, CONSIGNMENT_SETTLEMENTS } from './steps/supplies.ts';
import { WALLET_CARD_LINKS, WALLET_CARD_PASSES, WALLET_CARD_QUEUE } from './steps/wallet-cards.ts';
import { linkMessagesToDayCloses } from './steps/whatsapp.ts';

/**
 * New steps go at the end with the next number, after 145. Renaming an entry that version 122
 * repeats makes that version throw.
 */
export const VERSIONS_FROM_101: readonly Migration[] = [
  {
    version: 101,
    name: 'add_variant_id_to_inventory_movements',
    // Movements from before this step read NULL, meaning no variant was recorded for them.
    up: (db) => addColumns(db, 'inventory_movements', { variant_id: 'TEXT DEFAULT NULL' }),
  },
  {
    version: 102,
    name: 'add_inventory_variant_id_to_order_items',
    // This is a second variant id on the line, beside the variant_id of version 100, so a query
    // has to pick the right one.
    up: (db) => addColumns(db, 'order_items', { inventory_variant_id: 'TEXT DEFAULT NULL' }),
  },
  {
    version: 103,
    name: 'add_order_delivery_collection_details',
    up: (db) =>
      addColumns(db, 'orders', { expected_payment_method: 'TEXT DEFAULT NULL', delivery_note: 'TEXT DEFAULT NULL' }),
  },
  { version: 104, name: 'add_addon_inventory', up: addAddonStock },
  {
    version: 105,
    name: 'add_held_order_charge_selections',
    // The default '[]' with NOT NULL lets readers parse both lists without a NULL check, also for
    // orders held before this step.
    up: (db) =>
      addColumns(db, 'held_orders', {
        waived_charge_ids: "TEXT NOT NULL DEFAULT '[]'",
        opted_in_charge_ids: "TEXT NOT NULL DEFAULT '[]'",
      }),
  },
  // Not a foreign key: deleting or renaming a method must not change what an order recorded.
  {
    version: 106,
    name: 'add_order_expected_payment_method_id',
    up: (db) => addColumns(db, 'orders', { expected_payment_method_id: 'INTEGER DEFAULT NULL' }),
  },
  {
    version: 107,
    name: 'add_variant_recipe_multiplier',
    // A multiplier of 1 leaves recipe amounts unchanged, so existing variants use what they did
    // before. The CHECK refuses 0 and negative values, while 0.5 and 1.5 pass.
    up: (db) =>
      addColumns(db, 'product_variants', {
        recipe_multiplier: 'REAL NOT NULL DEFAULT 1 CHECK (recipe_multiplier > 0)',
      }),
  },
  { version: 108, name: 'add_expense_records', up: (db) => db.exec(EXPENSES) },
  {
    version: 109,
    name: 'add_expense_payment_reference',
    up: (db) => addColumns(db, 'expense_payments', { reference: 'TEXT' }),
  },
  { version: 110, name: 'enable_safe_diagnostics_transmission_once', up: settleDiagnosticsSwitches },
  {
    version: 111,
    name: 'add_hourly_diagnostics_aggregates_and_delivery_gaps',
    up: (db) => db.exec(DIAGNOSTICS_AGGREGATES),
  },
  {
    version: 112,
    name: 'pin_diagnostics_transport_and_permanent_rejections',
    // Entries already waiting in the outbox are marked 'signed' and not permanently failed, so
    // this step doesn't take them out of the queue. The CHECK limits the flag to 0 and 1.
    up: (db) =>
      addColumns(db, 'store_diagnostics_outbox', {
        transport: "TEXT NOT NULL DEFAULT 'signed'",
        permanent_failure: 'INTEGER NOT NULL DEFAULT 0 CHECK (permanent_failure IN (0, 1))',
      }),
  },
  { version: 113, name: 'customer_display_tokens', up: (db) => db.exec(CUSTOMER_DISPLAY_TOKENS) },
  {
    version: 114,
    name: 'add_order_audit_log_item_index',
    up: (db) => db.exec('CREATE INDEX IF NOT EXISTS idx_order_audit_log_item ON order_audit_log (order_item_id)'),
  },
  { version: 115, name: 'add_order_and_customer_search_fts', up: (db) => db.exec(SEARCH_INDEXES) },
  {
    version: 116,
    name: 'add_order_item_price_override',
    up: (db) => {
      // Lines sold earlier read 0 for the flag and NULL for the other four columns, so
      // original_unit_price can't be relied on unless a price was overridden.
      addColumns(db, 'order_items', {
        price_overridden: 'INTEGER NOT NULL DEFAULT 0',
        original_unit_price: 'REAL',
        price_override_reason: 'TEXT',
        price_overridden_by: 'TEXT',
        price_overridden_at: 'TEXT',
      });
      // Runs after the columns exist, because SQLite can't index a missing column.
      db.exec(PRICE_OVERRIDE_INDEX);
    },
  },
  { version: 117, name: 'add_purchasing_suppliers_and_pack_fields', up: addPurchasing },
  { version: 118, name: 'add_telegram_outbox_and_low_stock_alerts', up: (db) => db.exec(TELEGRAM_OUTBOX) },
  { version: 119, name: 'add_purchase_category', up: addPurchaseCategory },
  { version: 120, name: 'add_ingredient_cost_tracking', up: addIngredientCosts },
  {
    version: 121,
    name: 'add_printer_text_size',
    up: (db) =>
      addColumns(db, 'printers', {
        text_size: "TEXT NOT NULL DEFAULT 'normal' CHECK (text_size IN ('normal', 'large', 'extra_large'))",
      }),
  },
  // Another edition used the numbers from 117 on for steps of its own, so its databases arrive without these three.
  {
    version: 122,
    name: 'ensure_pellic_purchasing_and_telegram_schema',
    // A database that took versions 117 to 119 from this list runs them a second time here, so
    // those three steps must tolerate their own tables and columns being present. They are
    // repeated in their original order.
    up: (db) => {
      repeatStep(db, 'add_purchasing_suppliers_and_pack_fields');
      repeatStep(db, 'add_telegram_outbox_and_low_stock_alerts');
      repeatStep(db, 'add_purchase_category');
    },
  },
  {
    version: 123,
    name: 'add_users_login_pin_hash',
    up: (db) => addColumns(db, 'users', { login_pin_hash: 'TEXT DEFAULT NULL' }),
  },
  { version: 124, name: 'add_whatsapp_daily_sales_and_day_close_dispatch', up: linkMessagesToDayCloses },
  {
    version: 125,
    name: 'add_scheduled_orders',
    up: (db) => {
      // The default 'released' matters: orders already in the table count as released and don't
      // wait for a release that nobody scheduled. A value outside the three listed is refused by
      // the CHECK.
      addColumns(db, 'orders', {
        scheduled_for: 'TEXT DEFAULT NULL',
        release_status:
          "TEXT NOT NULL DEFAULT 'released' CHECK (release_status IN ('scheduled', 'released', 'blocked'))",
        released_at: 'TEXT DEFAULT NULL',
        release_blocked_reason: 'TEXT DEFAULT NULL',
      });
      db.exec(RELEASE_DUE_INDEX);
    },
  },
  {
    version: 126,
    name: 'multi_counter_ordering',
    up: (db) => {
      // Existing orders become 'paid' and 'immediate', so none of them turns up as still being
      // built or awaiting payment.
      addColumns(db, 'orders', {
        checkout_stage:
          "TEXT NOT NULL DEFAULT 'paid' CHECK (checkout_stage IN ('building', 'awaiting_payment', 'paid'))",
        dispatch_policy: "TEXT NOT NULL DEFAULT 'immediate' CHECK (dispatch_policy IN ('immediate', 'on_payment'))",
      });
      db.exec(COUNTERS);
      seedSettings(db, { multi_counter_enabled: 'false' });
    },
  },
  {
    version: 127,
    name: 'add_loyalty_stamp_card_and_customer_birthday',
    up: (db) => {
      addColumns(db, 'customers', { birthday: 'TEXT DEFAULT NULL' });
      db.exec(STAMP_EVENTS);
      // All three values are text: '6' has to be converted to a number and '[]' parsed as JSON
      // before use.
      seedSettings(db, {
        loyalty_stamps_enabled: 'false',
        loyalty_stamps_reward_every: '6',
        loyalty_stamps_category_ids: '[]',
      });
    },
  },
  {
    version: 128,
    name: 'add_customer_card_numbers_and_scans',
    up: (db) => {
      addColumns(db, 'customers', { loyalty_code: 'TEXT DEFAULT NULL' });
      db.exec(CARD_SCANS);
    },
  },
  {
    version: 129,
    name: 'add_loyalty_whatsapp_signup',
    up: (db) => {
      db.exec(SIGNUP_SESSIONS);
      // The messages start as an empty JSON object, so parsing works before any text has been
      // entered.
      seedSettings(db, { loyalty_signup_enabled: 'false', loyalty_signup_keyword: '', loyalty_signup_messages: '{}' });
    },
  },
  { version: 130, name: 'add_loyalty_safeguards', up: addLoyaltySafeguards },
  {
    version: 131,
    name: 'add_payroll_rates',
    up: (db) => {
      // Both rates are integers that start at 0, so existing users have no pay rate until one is
      // entered.
      addColumns(db, 'users', {
        payroll_hourly_rate_cents: 'INTEGER NOT NULL DEFAULT 0',
        payroll_sales_bps: 'INTEGER NOT NULL DEFAULT 0',
      });
      db.exec(PAYROLL_RATES);
    },
  },
  {
    version: 132,
    name: 'add_supply_takeaway_only',
    up: (db) => addColumns(db, 'supplies', { takeaway_only: 'INTEGER NOT NULL DEFAULT 0' }),
  },
  {
    version: 133,
    name: 'add_cash_closure_day_profit',
    up: (db) => addColumns(db, 'cash_closures', { day_profit_json: 'TEXT' }),
  },
  {
    version: 134,
    name: 'add_supplier_settlements',
    up: (db) => {
      // NULL and 'none' are different: receipts from before this step have NULL because no mode
      // was recorded, while 'none' is a value that was stored on purpose.
      addColumns(db, 'purchase_receipts', {
        payment_mode:
          "TEXT DEFAULT NULL CHECK (payment_mode IS NULL OR payment_mode IN ('cash', 'later', 'consignment', 'none'))",
      });
      db.exec(CONSIGNMENT_SETTLEMENTS);
    },
  },
  {
    version: 135,
    name: 'add_offline_sale_columns',
    up: (db) => {
      // All four columns are nullable, so an ordinary order leaves them empty. In SQLite even a
      // unique index accepts many NULLs, so such orders wouldn't collide there.
      addColumns(db, 'orders', {
        offline_sale_id: 'TEXT',
        offline_sold_at: 'TEXT',
        offline_cash_session_id: 'INTEGER',
        offline_synced_at: 'TEXT',
      });
      db.exec(OFFLINE_SALE_INDEX);
    },
  },
  {
    version: 136,
    name: 'add_cash_closure_late_offline',
    up: (db) => addColumns(db, 'cash_closures', { late_offline_json: 'TEXT' }),
  },
  {
    version: 137,
    name: 'add_cash_session_handover',
    up: (db) => addColumns(db, 'cash_sessions', { handover_json: 'TEXT' }),
  },
  {
    version: 138,
    name: 'add_customer_personal_discount',
    // NULL means no personal discount was entered, which a reader can tell apart from a stored 0.
    up: (db) => addColumns(db, 'customers', { personal_discount_percent: 'REAL DEFAULT NULL' }),
  },
  {
    version: 139,
    name: 'add_payroll_shift_rate',
    // The rate is added to both the user and the rate history, under different column names. The
    // history table must exist by now, so this step can't move ahead of the one that creates it.
    up: (db) => {
      addColumns(db, 'users', { payroll_shift_rate_cents: 'INTEGER NOT NULL DEFAULT 0' });
      addColumns(db, 'payroll_rate_history', { shift_rate_cents: 'INTEGER NOT NULL DEFAULT 0' });
    },
  },
  { version: 140, name: 'add_payroll_attendance', up: (db) => db.exec(PAYROLL_ATTENDANCE) },
  { version: 141, name: 'add_payroll_payouts', up: (db) => db.exec(PAYROLL_PAYOUTS) },
  {
    version: 142,
    name: 'add_payroll_attendance_breaks',
    // Attendance rows from before this step start with 0 banked minutes and no resume time.
    up: (db) =>
      addColumns(db, 'payroll_attendance', { banked_minutes: 'INTEGER NOT NULL DEFAULT 0', resumed_at: 'TEXT' }),
  },
  { version: 143, name: 'add_wallet_card_sync_queue', up: (db) => db.exec(WALLET_CARD_QUEUE) },
  { version: 144, name: 'add_wallet_card_links', up: (db) => db.exec(WALLET_CARD_LINKS) },
  { version: 145, name: 'add_wallet_card_passes', up: (db) => db.exec(WALLET_CARD_PASSES) },
];

/**
 * Runs another entry of this list again on the same connection, leaving its SQL in one place. The
 * name must match exactly, and only this list is searched, so a step from versions 1 to 100 can't
 * be repeated this way. It refers to the array safely although the array's own entries call it,
 * because the lookup happens when `up` runs, after the array has been built.
 */
function repeatStep(db: Database, name: string): void {
  const migration = VERSIONS_FROM_101.find((entry) => entry.name === name);
  // A misspelt or renamed step stops the migration here; otherwise the database would go on
  // without the tables it was meant to receive.
  if (!migration) throw new Error(`Migration ${name} is not registered`);
  // Errors from the repeated step pass straight through to the caller, so the repeats after it
  // don't run.
  migration.up(db);
}
