/*
 * Carries the database from version 51 to 100, covering payment references, split checks,
 * invoices, print templates, cash sessions, stock and product variants. Entries either call a step
 * function with the connection or combine SQL, new columns and seeded settings in place. Several
 * entries revisit earlier ones: version 52 changes the keying done in 51, version 54 applies it
 * again, and version 71 repeats the SQL of 55. Where one entry makes several changes, tables and
 * columns come before the indexes or triggers that follow them.
 */
import type { Migration } from './migration.ts';
import { addColumns, dropColumn } from './schema-edits.ts';
import { seedSettings } from './setting-edits.ts';
import { CASH_CLOSURES, CASH_DRAWER_MOVEMENTS, CASH_SESSION_INDEXES, CASH_SESSIONS } from './steps/cash.ts';
import { LOCAL_DIAGNOSTICS } from './steps/diagnostics.ts';
import { findOwnersOfLegacyRecords, scopeIdempotencyToUsers } from './steps/idempotency.ts';
import { CATEGORY_ADDON_GROUPS } from './steps/initial-schema.ts';
import { createPaymentMethods } from './steps/payment-methods.ts';
import { keyReferencesByMethod, keyReferencesByTransaction } from './steps/payment-references.ts';
import {
  canonicalizeMerchantTemplates,
  MERCHANT_PRINT_TEMPLATES,
  qualifyBillTemplate,
} from './steps/print-templates.ts';
import {
  addVolumeUnitsAndStockLinks,
  openStockLedger,
  PRODUCT_VARIANTS,
  recordLineStockDeductions,
} from './steps/product-stock.ts';
import { ORDER_AUDIT_LOG, REFUNDS, RESERVATION_TRIGGER, SPLIT_CHECKS } from './steps/sales.ts';
import { carryOverDrawerPulse, copyToGenericTaxKeys, scrubCloudLastError } from './steps/setting-rewrites.ts';
import {
  markConfiguredStationAssignments,
  PERMISSION_OVERRIDES,
  REVOKED_TOKENS,
  renameWaiterToServer,
} from './steps/staff.ts';
import { SUPPLIES_AND_RECIPES } from './steps/supplies.ts';
import { INSTALLED_PRINT_TEMPLATES } from './steps/tax-packs.ts';
import { admitZReportMessages } from './steps/whatsapp.ts';

/**
 * The numbers continue without a gap from 51 to 100, and array order matches them. Versions 51, 52
 * and 54 work on the same payment references, so their relative order decides which keying
 * remains: by method, from the last of them.
 */
export const VERSIONS_51_TO_100: readonly Migration[] = [
  { version: 51, name: 'enforce_global_payment_transaction_refs', up: keyReferencesByTransaction },
  { version: 52, name: 'restore_method_scoped_transaction_refs', up: keyReferencesByMethod },
  { version: 53, name: 'scope_idempotency_records_to_user', up: scopeIdempotencyToUsers },
  {
    version: 54,
    name: 'repair_retry_ownership_and_payment_reference_history',
    up: (db) => {
      // Owners are looked up only after version 53 has scoped the idempotency records to users, so
      // this step must stay behind it.
      findOwnersOfLegacyRecords(db);
      // Version 52 has already called this function, so it has to accept references that are keyed
      // by method before it starts.
      keyReferencesByMethod(db);
    },
  },
  { version: 55, name: 'durable_token_revocations', up: (db) => db.exec(REVOKED_TOKENS) },
  { version: 56, name: 'persist_station_assignment_scope', up: markConfiguredStationAssignments },
  { version: 57, name: 'rename_gstin_to_generic_tax_registration_number', up: copyToGenericTaxKeys },
  { version: 58, name: 'configurable_manual_payment_methods', up: createPaymentMethods },
  {
    version: 59,
    name: 'split_checks_by_item_quantity',
    up: (db) => {
      // Both columns are nullable, so bills made before this step belong to no split group.
      addColumns(db, 'bills', { split_group_id: 'TEXT', split_label: 'TEXT' });
      db.exec(SPLIT_CHECKS);
    },
  },
  {
    version: 60,
    name: 'seed_split_checks_disabled_setting',
    // Version 59 prepares the tables for every database, while this setting keeps the feature off
    // by default.
    up: (db) => seedSettings(db, { split_checks_enabled: 'false' }),
  },
  {
    version: 61,
    name: 'seed_server_app_enabled_setting',
    up: (db) => seedSettings(db, { server_app_enabled: 'true' }),
  },
  { version: 62, name: 'normalize_cloud_last_error', up: scrubCloudLastError },
  {
    version: 63,
    name: 'seed_printer_trim_decimals_setting',
    up: (db) => seedSettings(db, { printer_trim_decimals: 'false' }),
  },
  {
    version: 64,
    name: 'drop_unused_printer_usb_device_path',
    // The stored paths are lost with the column; nothing here copies them first.
    up: (db) => dropColumn(db, 'printers', 'usb_device_path'),
  },
  {
    version: 65,
    name: 'seed_bill_content_visibility_settings',
    // Each part of the bill has its own switch, so one can be hidden without touching the rest.
    // The tax id is the only one of the eight that starts hidden.
    up: (db) =>
      seedSettings(db, {
        bill_show_name: 'true',
        bill_show_address: 'true',
        bill_show_phone: 'true',
        bill_show_tax_id: 'false',
        bill_show_tax_breakdown: 'true',
        bill_show_customer_name: 'true',
        bill_show_customer_phone: 'true',
        bill_show_table_number: 'true',
      }),
  },
  {
    version: 66,
    name: 'seed_bill_template_settings',
    up: (db) => seedSettings(db, { bill_template: 'classic', bill_footer_message: '' }),
  },
  { version: 67, name: 'persist_order_item_inventory_deductions', up: recordLineStockDeductions },
  {
    version: 68,
    name: 'add_invoice_numbering_settings',
    // Month and day are separate text values and need converting before any comparison: as text,
    // '10' sorts before '4'.
    up: (db) =>
      seedSettings(db, {
        invoice_number_prefix: 'INV',
        invoice_number_include_period: 'true',
        invoice_number_reset_period: 'daily',
        invoice_financial_year_start_month: '4',
        invoice_financial_year_start_day: '1',
      }),
  },
  { version: 69, name: 'installed_plugin_print_templates', up: (db) => db.exec(INSTALLED_PRINT_TEMPLATES) },
  { version: 70, name: 'rename_waiter_role_to_server', up: renameWaiterToServer },
  // On some databases version 55 was another step.
  { version: 71, name: 'repair_durable_token_revocations', up: (db) => db.exec(REVOKED_TOKENS) },
  {
    version: 72,
    name: 'merchant_print_templates',
    // The template table is created first, so qualifyBillTemplate runs with it in place. Version
    // 73 then works on the stored templates.
    up: (db) => {
      db.exec(MERCHANT_PRINT_TEMPLATES);
      qualifyBillTemplate(db);
    },
  },
  { version: 73, name: 'normalize_merchant_template_payloads', up: canonicalizeMerchantTemplates },
  {
    version: 74,
    name: 'add_country_packs_disclaimer_ack',
    // Packs already installed read NULL in both columns, which leaves them without a recorded
    // acknowledgement.
    up: (db) =>
      addColumns(db, 'country_packs', { disclaimer_acknowledged_at: 'TEXT', disclaimer_acknowledged_by: 'TEXT' }),
  },
  {
    version: 75,
    name: 'add_printer_cash_drawer_pulse',
    // SQLite refuses to add a NOT NULL column without a non-null default, because existing rows
    // would have no value for it.
    up: (db) => addColumns(db, 'printers', { cash_drawer_pulse_enabled: 'INTEGER NOT NULL DEFAULT 0' }),
  },
  { version: 76, name: 'add_refunds_and_refund_idempotency', up: (db) => db.exec(REFUNDS) },
  {
    version: 77,
    name: 'add_weighted_product_metadata',
    // Existing products become 'each' without fractions, so they sell as before. BETWEEN includes
    // both ends: a precision of 4 is accepted and 5 is refused. SQLite can't alter a CHECK in
    // place, so admitting another unit takes a table rebuild, not just an edit to this text.
    up: (db) =>
      addColumns(db, 'products', {
        sale_unit: "TEXT NOT NULL DEFAULT 'each' CHECK (sale_unit IN ('each', 'kg', 'g', 'lb'))",
        allow_fractional_quantity: 'INTEGER NOT NULL DEFAULT 0',
        weight_precision: 'INTEGER NOT NULL DEFAULT 3 CHECK (weight_precision BETWEEN 0 AND 4)',
      }),
  },
  {
    version: 78,
    name: 'add_online_order_reference',
    // Neither column is unique, so these definitions alone don't stop two orders from carrying the
    // same external id.
    up: (db) =>
      addColumns(db, 'orders', { online_platform: 'TEXT DEFAULT NULL', external_order_id: 'TEXT DEFAULT NULL' }),
  },
  {
    version: 79,
    name: 'add_service_charge_amounts',
    // The charge is kept on both the order and the bill, so code that changes one has to keep the
    // other in step. Older rows read 0.
    up: (db) => {
      addColumns(db, 'orders', { service_charge: 'REAL DEFAULT 0' });
      addColumns(db, 'bills', { service_charge: 'REAL DEFAULT 0' });
    },
  },
  { version: 80, name: 'migrate_cash_drawer_pulse_to_global_setting', up: carryOverDrawerPulse },
  { version: 81, name: 'add_cash_closures', up: (db) => db.exec(CASH_CLOSURES) },
  { version: 82, name: 'add_order_audit_log', up: (db) => db.exec(ORDER_AUDIT_LOG) },
  {
    version: 83,
    name: 'add_server_app_bill_printing_toggle',
    up: (db) => seedSettings(db, { server_app_bill_printing_enabled: 'false' }),
  },
  {
    version: 84,
    name: 'add_cash_drawer_movements',
    up: (db) => {
      db.exec(CASH_DRAWER_MOVEMENTS);
      // Amounts are whole cents, so 12.50 is stored as 1250 and sums stay exact. Closures made
      // before this step read 0 for the totals and '[]' for the list, which still parses as JSON.
      addColumns(db, 'cash_closures', {
        pay_in_cents: 'INTEGER NOT NULL DEFAULT 0',
        pay_out_cents: 'INTEGER NOT NULL DEFAULT 0',
        safe_drop_cents: 'INTEGER NOT NULL DEFAULT 0',
        cash_movements_json: "TEXT NOT NULL DEFAULT '[]'",
      });
    },
  },
  { version: 85, name: 'add_inventory_movements', up: openStockLedger },
  {
    version: 86,
    name: 'add_inventory_import_provenance',
    // Only the importing user is a foreign key, so with enforcement on, a user named there can't
    // be deleted. The source columns are plain text and can hold ids that don't exist in this
    // database.
    up: (db) =>
      addColumns(db, 'inventory_movements', {
        imported_by_user_id: 'TEXT REFERENCES users(id)',
        import_batch_id: 'TEXT',
        source_actor_user_id: 'TEXT',
        source_reference_type: 'TEXT',
        source_reference_id: 'TEXT',
        source_reason: 'TEXT',
        source_created_at: 'TEXT',
      }),
  },
  { version: 87, name: 'add_volume_units_and_inventory_links', up: addVolumeUnitsAndStockLinks },
  { version: 88, name: 'add_supplies_and_recipes', up: (db) => db.exec(SUPPLIES_AND_RECIPES) },
  {
    version: 89,
    name: 'add_order_item_recipe_snapshot',
    up: (db) => addColumns(db, 'order_items', { recipe_snapshot: 'TEXT DEFAULT NULL' }),
  },
  {
    version: 90,
    name: 'add_cash_sessions',
    // With 'false' as the starting value, an open shift isn't demanded of an installation that has
    // never used cash sessions.
    up: (db) => {
      db.exec(CASH_SESSIONS);
      seedSettings(db, { require_open_shift: 'false', stale_session_days: '7' });
    },
  },
  {
    version: 91,
    name: 'add_cash_session_ownership',
    // Movements and refunds recorded earlier keep a NULL session. The indexes come last, since an
    // index on a column that isn't there yet would fail.
    up: (db) => {
      addColumns(db, 'cash_drawer_movements', { cash_session_id: 'INTEGER' });
      addColumns(db, 'refunds', { cash_session_id: 'INTEGER' });
      db.exec(CASH_SESSION_INDEXES);
    },
  },
  {
    version: 92,
    name: 'add_table_reservation_customer',
    up: (db) => {
      // Deleting the customer clears the link and keeps the table row.
      addColumns(db, 'tables', { reservation_customer_id: 'TEXT REFERENCES customers(id) ON DELETE SET NULL' });
      db.exec(RESERVATION_TRIGGER);
    },
  },
  { version: 93, name: 'add_configurable_permissions', up: (db) => db.exec(PERMISSION_OVERRIDES) },
  {
    version: 94,
    name: 'add_order_delivery_address',
    up: (db) => {
      addColumns(db, 'orders', { delivery_address: 'TEXT DEFAULT NULL' });
      seedSettings(db, { bill_delivery_show_customer_phone_always: 'true' });
    },
  },
  {
    version: 95,
    name: 'add_local_diagnostics_log',
    up: (db) => {
      seedSettings(db, { diagnostics_transmission_enabled: 'false' });
      db.exec(LOCAL_DIAGNOSTICS);
    },
  },
  { version: 96, name: 'add_whatsapp_z_report_kind', up: admitZReportMessages },
  {
    version: 97,
    name: 'add_kitchen_delivery_settlement_setting',
    up: (db) => seedSettings(db, { require_kitchen_delivered_before_settlement: 'false' }),
  },
  { version: 98, name: 'add_category_addon_groups', up: (db) => db.exec(CATEGORY_ADDON_GROUPS) },
  {
    version: 99,
    name: 'add_charges_breakdown_and_custom_charges_setting',
    // Older orders and bills hold NULL in charges_breakdown, while the setting starts as an empty
    // JSON list, so the two need different handling when read.
    up: (db) => {
      addColumns(db, 'orders', { charges_breakdown: 'TEXT' });
      addColumns(db, 'bills', { charges_breakdown: 'TEXT' });
      seedSettings(db, { custom_charges: '[]' });
    },
  },
  {
    version: 100,
    name: 'add_product_variants_table',
    up: (db) => {
      db.exec(PRODUCT_VARIANTS);
      // Without a REFERENCES clause, a sold line keeps its variant id even after the variant
      // itself is deleted.
      addColumns(db, 'order_items', { variant_id: 'TEXT DEFAULT NULL' });
      addColumns(db, 'products', { dietary_tags: 'TEXT DEFAULT NULL' });
    },
  },
];
