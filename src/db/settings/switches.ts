/*
 * Answers yes-or-no questions from the stored settings, reading the database on each call. The
 * helper chosen decides what a missing setting means: on with isSettingNotFalse, off with
 * isSettingTrue.
 */
import { isSettingNotFalse, isSettingTrue } from './settings-store.ts';

export function isKdsEnabled(): boolean {
  return isSettingNotFalse('kds_enabled');
}

export function isServerAppEnabled(): boolean {
  return isSettingNotFalse('server_app_enabled');
}

export function isKotPrintingEnabled(): boolean {
  return isSettingNotFalse('kot_printing_enabled');
}

/** Whether waiters may print bills. */
export function isServerBillPrintingEnabled(): boolean {
  return isSettingTrue('server_app_bill_printing_enabled');
}

export function isTelemetryEnabled(): boolean {
  return isSettingTrue('telemetry_enabled');
}

export function isDiagnosticsConsentEnabled(): boolean {
  return isSettingNotFalse('diagnostics_consent');
}

/**
 * Needs both settings. With neither stored, consent counts as given but transmission as off, so
 * the result is false.
 */
export function isDiagnosticsTransmissionEnabled(): boolean {
  return isDiagnosticsConsentEnabled() && isSettingTrue('diagnostics_transmission_enabled');
}
