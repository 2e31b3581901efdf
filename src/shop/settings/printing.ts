/*
 * Checks the whole printing screen before storing any of it. The body is first searched for
 * unknown keys; then the switches, the language policies and the cash drawer each turn their part
 * into text, and a single save writes the combined result. Since a refusal in any part comes
 * before that save, a batch is not stored in part.
 */
import {
  LANGUAGE_POLICY_SETTING_KEYS,
  validateLanguagePolicySetting,
  Z_REPORT_LANGUAGE_POLICY_KEY,
} from '../../print/labels/language-settings.ts';
import { type Fields, isList, isRecord, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { BILL_CONTENT_KEYS } from './keys.ts';
import { saveSettings } from './values.ts';

/**
 * Each of these must be in every batch, because a missing one is not a boolean and is refused.
 */
const PRINTING_BOOLEAN_KEYS = [
  'printer_trim_decimals',
  ...BILL_CONTENT_KEYS,
  'bill_delivery_show_customer_phone_always',
];

/**
 * These may be left out and are then not part of the save, but one that is sent must still be a
 * boolean.
 */
const OPTIONAL_PRINTING_BOOLEAN_KEYS = [
  'bill_show_logo',
  'auto_print_kot',
  'printer_use_unicode',
  'printer_arabic_shaping',
];

/**
 * A new setting needs a place here and in one of the steps that build the entries. Listed only
 * here, it would be accepted and then ignored.
 */
const PRINTING_BATCH_KEYS = new Set([
  ...PRINTING_BOOLEAN_KEYS,
  ...OPTIONAL_PRINTING_BOOLEAN_KEYS,
  ...LANGUAGE_POLICY_SETTING_KEYS,
  'cash_drawer_pulse_enabled',
  'cash_drawer_pulse_methods',
]);

/** The canonical text of a language policy. */
export function readLanguagePolicy(key: string, value: unknown): string {
  const policy = validateLanguagePolicySetting(key, value);
  return policy.ok ? policy.stored : refuse(400, policy.error);
}

function readSwitch(body: Fields, key: string): string {
  return typeof body[key] === 'boolean' ? String(body[key]) : refuse(400, `${key} must be a boolean`);
}

/**
 * The two settings come as a pair: with neither sent there is nothing to add, and one without the
 * other is refused.
 */
function readCashDrawer(body: Fields): Record<string, string> {
  const { cash_drawer_pulse_enabled: enabled, cash_drawer_pulse_methods: methods } = body;
  if (enabled === undefined && methods === undefined) return {};
  if (enabled === undefined || methods === undefined) refuse(400, 'Cash drawer settings must be provided together');
  const cash_drawer_pulse_enabled = readSwitch(body, 'cash_drawer_pulse_enabled');
  // The trimmed text itself is the test, so a blank entry gives an empty text and fails.
  if (!isList(methods) || !methods.every(trimmedText)) {
    refuse(400, 'cash_drawer_pulse_methods must be a non-empty string array');
  }
  return { cash_drawer_pulse_enabled, cash_drawer_pulse_methods: JSON.stringify(methods) };
}

/** Saves the printing screen as one batch, and gives the texts that were stored. */
export function savePrintingSettings(body: unknown): Record<string, string> {
  if (!isRecord(body)) refuse(400, 'Printing settings payload must be an object');
  const unknownKey = Object.keys(body).find((key) => !PRINTING_BATCH_KEYS.has(key));
  if (unknownKey !== undefined) refuse(400, `Unknown printing setting: ${unknownKey}`);

  // Null counts as sent, so an optional switch set to null is refused, not skipped.
  const isSent = (key: string) => body[key] !== undefined;
  const switches = [...PRINTING_BOOLEAN_KEYS, ...OPTIONAL_PRINTING_BOOLEAN_KEYS.filter(isSent)];
  // Only the Z report policy may be left out. The others go to the validator even when they are
  // absent, as undefined.
  const policies = [...LANGUAGE_POLICY_SETTING_KEYS].filter(
    (key) => key !== Z_REPORT_LANGUAGE_POLICY_KEY || isSent(key),
  );
  const entries = {
    ...Object.fromEntries(switches.map((key) => [key, readSwitch(body, key)])),
    ...Object.fromEntries(policies.map((key) => [key, readLanguagePolicy(key, body[key])])),
    ...readCashDrawer(body),
  };
  saveSettings(entries);
  return entries;
}
