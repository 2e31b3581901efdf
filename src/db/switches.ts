/*
 * Answers yes-or-no questions from settings stored as text. Two helpers compare the text with one
 * exact word and differ in what a missing value means.
 */
import { getSettingValue } from './settings-store.ts';

/**
 * A missing key counts as on, and so does 'FALSE'.
 */
const isOnUnlessDisabled = (key: string) => getSettingValue(key) !== 'false';
/**
 * A missing key counts as off, and so does '1'.
 */
const isOffUnlessEnabled = (key: string) => getSettingValue(key) === 'true';

export function isKdsEnabled(): boolean {
  return isOnUnlessDisabled('kds_enabled');
}

export function isServerAppEnabled(): boolean {
  return isOnUnlessDisabled('server_app_enabled');
}

export function isKotPrintingEnabled(): boolean {
  return isOnUnlessDisabled('kot_printing_enabled');
}

/** Whether waiters may print bills. */
export function isServerBillPrintingEnabled(): boolean {
  return isOffUnlessEnabled('server_app_bill_printing_enabled');
}

export function isTelemetryEnabled(): boolean {
  return isOffUnlessEnabled('telemetry_enabled');
}

export function isDiagnosticsConsentEnabled(): boolean {
  return isOnUnlessDisabled('diagnostics_consent');
}

export function isDiagnosticsTransmissionEnabled(): boolean {
  // With neither key stored, consent is on but transmission is off, so this gives false.
  return isDiagnosticsConsentEnabled() && isOffUnlessEnabled('diagnostics_transmission_enabled');
}
