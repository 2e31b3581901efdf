/*
 * Lists the first fifty numbered steps that build up the SQLite database, each with an `up`
 * function that receives the open connection. Short steps are written in place with addColumns,
 * seedSettings or db.exec, while longer rewrites of stored rows come from the step modules.
 * Importing the list changes nothing, because the work sits inside the functions until one is
 * called. The steps depend on their order: later ones alter tables, keys and settings that earlier
 * ones leave behind, so moving an entry can break those after it.
 */
import type { Migration } from './migration.ts';
import { addColumns } from './schema-edits.ts';
import { seedSettings } from './setting-edits.ts';
import { addPhoneDigits, normalizePhonesAndMergeCustomers, normalizeRemainingPhones } from './steps/customer-phones.ts';
import { DIAGNOSTICS_OUTBOX } from './steps/diagnostics.ts';
import { ORDER_IDEMPOTENCY, PAYMENT_IDEMPOTENCY } from './steps/idempotency.ts';
import { createSchema } from './steps/initial-schema.ts';
import { seedCloudSyncDefaults, seedInstallDefaults, TELEMETRY_SCOPE } from './steps/install-defaults.ts';
import { dropAddonTextColumn, moveAddonsIntoRows } from './steps/line-addons.ts';
import { POINTS_SETTINGS, retirePoints } from './steps/loyalty.ts';
import { SUPPORT_TICKET_OUTBOX } from './steps/outboxes.ts';
import { createPaymentReferences } from './steps/payment-references.ts';
import {
  HELD_ORDERS,
  LOOKUP_INDEXES,
  PREFIX_INTEGER_TABLE_IDS,
  PRINT_LOGS,
  rekeySequences,
  SEQUENCES_BY_NAME,
} from './steps/sales.ts';
import { normalizeCloudFlags, turnOnSeededCloudSync } from './steps/setting-rewrites.ts';
import { deactivateDemoAccounts, hashPlaintextPins, STATION_USERS } from './steps/staff.ts';
import { normalizeStoredTimes } from './steps/stored-times.ts';
import { registerBundledTaxPacks, TAX_PACK_TABLES } from './steps/tax-packs.ts';
import { addWhatsappMessaging } from './steps/whatsapp.ts';

/**
 * The versions rise by one from 1 to 50 without a gap, in array order. A number may already stand
 * for a step that some database has taken, so a further change needs a new, higher number.
 * `readonly` stops edits at compile time only; the array isn't frozen at run time.
 */
export const VERSIONS_1_TO_50: readonly Migration[] = [
  {
    version: 1,
    name: 'initial_schema',
    // The defaults are rows, so the tables that hold them must be created first.
    up: (db) => {
      createSchema(db);
      seedInstallDefaults(db);
    },
  },
  { version: 2, name: 'hash_plaintext_pins', up: hashPlaintextPins },
  { version: 3, name: 'cloud_identity_and_outbox', up: seedCloudSyncDefaults },
  {
    version: 4,
    name: 'add_notes_limits_settings',
    // Setting values are text even when they stand for numbers, so a reader has to convert '200'
    // before comparing it with a length.
    up: (db) => seedSettings(db, { max_order_notes_length: '200', max_item_notes_length: '100' }),
  },
  { version: 5, name: 'add_print_logs_table', up: (db) => db.exec(PRINT_LOGS) },
  {
    version: 6,
    name: 'add_loyalty_settings',
    // The spread comes last, so a loyalty_enabled key inside POINTS_SETTINGS would win over the
    // 'true' written here.
    up: (db) => seedSettings(db, { loyalty_enabled: 'true', ...POINTS_SETTINGS }),
  },
  {
    version: 7,
    name: 'add_discount_settings',
    // The approval switch is stored as '0', while loyalty_enabled in version 6 is stored as
    // 'true'. Both spellings are non-empty strings and therefore truthy in JavaScript, so a reader
    // must compare the text.
    up: (db) =>
      seedSettings(db, {
        discount_mode: 'percentage',
        discount_requires_approval: '0',
        discount_max_percentage: '25',
        discount_max_amount: '0',
      }),
  },
  {
    version: 8,
    name: 'add_loyalty_index',
    // With customer_id first, the index serves lookups by customer alone or by customer and type.
    // IF NOT EXISTS compares only the index name, so changed columns would need a new name or a
    // drop first.
    up: (db) => db.exec('CREATE INDEX IF NOT EXISTS idx_loyalty_customer ON loyalty_ledger (customer_id, type)'),
  },
  { version: 9, name: 'add_sequences_table', up: (db) => db.exec(SEQUENCES_BY_NAME) },
  { version: 10, name: 'fix_sequences_composite_key', up: rekeySequences },
  // Nothing to do: a new installation stays without users, so that the welcome form creates the first owner.
  { version: 11, name: 'first_run_setup_uses_welcome_form', up: () => {} },
  { version: 12, name: 'fix_table_integer_ids', up: (db) => db.exec(PREFIX_INTEGER_TABLE_IDS) },
  {
    version: 13,
    name: 'fix_null_table_ids',
    up: (db) => {
      // SQLite allows NULL in a primary key that is not an INTEGER one, so such rows can exist.
      // The rowid is unique within the table, so no two filled rows get the same id: rowid 7
      // becomes 'tbl-7'.
      db.exec("UPDATE tables SET id = 'tbl-' || rowid WHERE id IS NULL");
      // Same statement as in version 12, so here it meets ids it has already handled as well as
      // those filled in just above.
      db.exec(PREFIX_INTEGER_TABLE_IDS);
    },
  },
  { version: 14, name: 'simplify_loyalty_settings', up: retirePoints },
  { version: 15, name: 'add_instagram_handle_setting', up: (db) => seedSettings(db, { instagram_handle: '' }) },
  {
    version: 16,
    name: 'add_terms_accepted_at_to_users',
    // Without a default, existing users read NULL here until a time is stored.
    up: (db) => addColumns(db, 'users', { terms_accepted_at: 'TEXT' }),
  },
  { version: 17, name: 'add_held_orders_table', up: (db) => db.exec(HELD_ORDERS) },
  {
    version: 18,
    name: 'fix_null_category_ids',
    // A category with rowid 3 becomes 'cat-3'. The test must be IS NULL, since `= NULL` matches no
    // row in SQL.
    up: (db) => db.exec("UPDATE categories SET id = 'cat-' || rowid WHERE id IS NULL"),
  },
  {
    version: 19,
    name: 'backfill_product_cb_percent_and_tags',
    // No UPDATE is run: existing products read 0 for cb_percent through the column default, and
    // NULL for tags.
    up: (db) => addColumns(db, 'products', { cb_percent: 'REAL DEFAULT 0', tags: 'TEXT' }),
  },
  {
    version: 20,
    name: 'add_tables_is_active',
    // The default of 1 keeps tables that already exist active.
    up: (db) => addColumns(db, 'tables', { is_active: 'INTEGER DEFAULT 1' }),
  },
  {
    version: 21,
    name: 'clear_legacy_loyalty_expiry',
    // The old expiry dates are overwritten without a copy. A second run would find no row to
    // change.
    up: (db) => db.exec('UPDATE loyalty_ledger SET expires_at = NULL WHERE expires_at IS NOT NULL'),
  },
  { version: 22, name: 'add_customers_phone_digits', up: addPhoneDigits },
  { version: 23, name: 'normalize_customer_phones', up: normalizePhonesAndMergeCustomers },
  { version: 24, name: 'normalize_customer_phones_retry', up: normalizeRemainingPhones },
  { version: 25, name: 'add_order_item_addons_table', up: moveAddonsIntoRows },
  { version: 26, name: 'add_kds_default_view', up: (db) => seedSettings(db, { kds_default_view: 'tabs' }) },
  {
    version: 27,
    name: 'add_station_printer_link_and_user_stations',
    up: (db) => {
      // Deleting a printer clears the link and keeps the station. With foreign keys enforced,
      // SQLite adds a REFERENCES column only if its default is NULL, so this one can't be given
      // another default.
      addColumns(db, 'kitchen_stations', { printer_id: 'TEXT REFERENCES printers(id) ON DELETE SET NULL' });
      db.exec(STATION_USERS);
    },
  },
  {
    version: 28,
    name: 'seed_telemetry_settings',
    up: (db) =>
      seedSettings(db, {
        anonymous_data_consent: 'false',
        telemetry_enabled: 'false',
        telemetry_scope: TELEMETRY_SCOPE,
      }),
  },
  { version: 29, name: 'whatsapp_messaging', up: addWhatsappMessaging },
  { version: 30, name: 'drop_order_items_addons_json_column', up: dropAddonTextColumn },
  {
    version: 31,
    name: 'add_customers_tag_counts_column',
    up: (db) => addColumns(db, 'customers', { tag_counts: 'TEXT DEFAULT NULL' }),
  },
  {
    version: 32,
    name: 'add_kds_and_kot_printing_toggles',
    up: (db) => seedSettings(db, { kds_enabled: 'true', kot_printing_enabled: 'true' }),
  },
  {
    version: 33,
    name: 'add_addon_groups_allow_multiple_quantities',
    // Existing groups start at 0, so multiple quantities stay off until a group is changed.
    up: (db) => addColumns(db, 'addon_groups', { allow_multiple_quantities: 'INTEGER DEFAULT 0' }),
  },
  {
    version: 34,
    name: 'add_order_items_voided_at',
    up: (db) => addColumns(db, 'order_items', { voided_at: 'TEXT DEFAULT NULL' }),
  },
  { version: 35, name: 'add_tax_pack_configuration_tables', up: (db) => db.exec(TAX_PACK_TABLES) },
  {
    version: 36,
    name: 'add_product_and_addon_tax_categories',
    // The category ids carry no REFERENCES clause, so SQLite neither checks them nor clears them
    // when a category goes away.
    up: (db) => {
      addColumns(db, 'products', {
        tax_category_id: 'TEXT DEFAULT NULL',
        tax_behavior: "TEXT DEFAULT 'country_default'",
      });
      // Existing add-ons start with the inherit flag at 1 and no category of their own.
      addColumns(db, 'addons', {
        tax_category_id: 'TEXT DEFAULT NULL',
        tax_behavior: "TEXT DEFAULT 'country_default'",
        inherit_parent_tax_category: 'INTEGER DEFAULT 1',
      });
    },
  },
  {
    version: 37,
    name: 'add_transaction_tax_snapshots_and_charge_categories',
    // Rows written before this step keep a NULL snapshot, so readers of orders, lines and bills
    // have to handle its absence.
    up: (db) => {
      addColumns(db, 'orders', {
        tax_snapshot: 'TEXT DEFAULT NULL',
        packaging_tax_category_id: 'TEXT DEFAULT NULL',
        delivery_tax_category_id: 'TEXT DEFAULT NULL',
        service_charge_tax_category_id: 'TEXT DEFAULT NULL',
      });
      addColumns(db, 'order_items', { tax_snapshot: 'TEXT DEFAULT NULL' });
      addColumns(db, 'bills', { tax_snapshot: 'TEXT DEFAULT NULL' });
    },
  },
  { version: 38, name: 'register_bundled_tax_pack_versions', up: registerBundledTaxPacks },
  {
    version: 39,
    name: 'add_users_tokens_valid_after',
    up: (db) => addColumns(db, 'users', { tokens_valid_after: 'TEXT DEFAULT NULL' }),
  },
  { version: 40, name: 'v2_cloud_defaults_and_tax_toggle', up: turnOnSeededCloudSync },
  { version: 41, name: 'support_ticket_outbox', up: (db) => db.exec(SUPPORT_TICKET_OUTBOX) },
  { version: 42, name: 'add_global_cashback_percent', up: (db) => seedSettings(db, { global_cashback_percent: '0' }) },
  {
    version: 43,
    name: 'telemetry_default_on_for_new_installs',
    up: (db) =>
      seedSettings(db, { telemetry_enabled: 'true', anonymous_data_consent: 'true', telemetry_scope: TELEMETRY_SCOPE }),
  },
  {
    version: 44,
    name: 'store_diagnostics_outbox',
    up: (db) => {
      seedSettings(db, { diagnostics_consent: 'true' });
      db.exec(DIAGNOSTICS_OUTBOX);
    },
  },
  {
    version: 45,
    name: 'add_performance_indexes_and_normalize_timestamps',
    up: (db) => {
      // Building the indexes before the times are rewritten is sound, because SQLite updates index
      // entries along with the rows.
      db.exec(LOOKUP_INDEXES);
      normalizeStoredTimes(db);
    },
  },
  { version: 46, name: 'normalize_cloud_enabled_flags_to_01', up: normalizeCloudFlags },
  {
    version: 47,
    name: 'store_diagnostics_enabled_by_default',
    up: (db) => seedSettings(db, { diagnostics_consent: 'true' }),
  },
  { version: 48, name: 'deactivate_reusable_demo_credentials', up: deactivateDemoAccounts },
  {
    version: 49,
    name: 'add_payment_idempotency_records',
    up: (db) => {
      db.exec(PAYMENT_IDEMPOTENCY);
      // These references are keyed again by later steps: by transaction in version 51, then by
      // method in versions 52 and 54.
      createPaymentReferences(db);
    },
  },
  { version: 50, name: 'add_order_idempotency_records', up: (db) => db.exec(ORDER_IDEMPOTENCY) },
];
