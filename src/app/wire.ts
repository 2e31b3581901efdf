/*
 * Joins parts of the program at start-up: it hands functions to slots that other modules own,
 * registers two database maintenance listeners and calls the wiring of the features. The functions
 * passed on here are not called yet, so this works while the database is still closed. Both the
 * normal start-up and the restore command run it before `initDatabase`.
 */
import { fileCheck } from '../backup/soundness.ts';
import {
  registerDatabaseMaintenanceEndListener,
  registerDatabaseRewriteListener,
} from '../db/maintenance/admission.ts';
import { getSettingValue } from '../db/settings/settings-store.ts';
import { OFFLINE_MODE_SETTING, storedOfflineMode } from '../platform/offline-mode.ts';
import { autoPrintReleasedOrderKot } from '../printers/requests/kitchen.ts';
import { isUndamagedFile } from '../reads/file-check.ts';
import { cancelReads } from '../reads/pool.ts';
import { getOrdersWithItemsForBills } from '../shop/billing/bill-lines.ts';
import { billLines } from '../shop/drawer/aggregates.ts';
import { releasedOrderPrinter } from '../shop/scheduling/release.ts';
import { fillTempIndexes } from './temp-indexes.ts';
import { wireClosing } from './wiring/closing.ts';
import { wireCloud } from './wiring/cloud.ts';
import { wireDiagnostics } from './wiring/diagnostics.ts';
import { wireDrive } from './wiring/drive.ts';
import { wireKitchen } from './wiring/kitchen.ts';
import { wirePayroll } from './wiring/payroll.ts';
import { wireSupport } from './wiring/support.ts';
import { wireTelegram } from './wiring/telegram.ts';
import { wireTelemetry } from './wiring/telemetry.ts';
import { wireWhatsApp } from './wiring/whatsapp.ts';

/** Fills the seams and subscribes to the shop's events. Runs once, before the database opens. */
export function wire(): void {
  // The arrow function delays reading the setting until somebody asks for it; at this point there
  // is no open database to read from.
  storedOfflineMode.provide(() => getSettingValue(OFFLINE_MODE_SETTING));
  registerDatabaseRewriteListener(cancelReads);
  // If the database is not open when maintenance ends, `fillTempIndexes` returns without doing
  // anything.
  registerDatabaseMaintenanceEndListener(fillTempIndexes);
  fileCheck.provide(isUndamagedFile);
  wireCloud();
  wireTelemetry();
  wireDiagnostics();
  wireKitchen();
  wirePayroll();
  wireWhatsApp();
  wireClosing();
  wireDrive();
  wireTelegram();
  wireSupport();
  billLines.provide(getOrdersWithItemsForBills);
  releasedOrderPrinter.provide(autoPrintReleasedOrderKot);
}
