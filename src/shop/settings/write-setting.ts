/*
 * Writes a single setting named by its key. The key must be allowed and a value sent;
 * `checkedValue` then applies the rule for that key, and the result is turned into text. After
 * that, one transaction covers the companion writes, the setting itself, the event and the reading
 * back of the row that is returned. The checks come before the transaction, so a refused value
 * opens none, and the companions come before the setting because one of them depends on the old
 * value.
 */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import { getSettingValue, settingText, upsertSetting, upsertSettings } from '../../db/settings/settings-store.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { sql } from '../../db/sql.ts';
import { LANGUAGE_POLICY_SETTING_KEYS } from '../../print/labels/language-settings.ts';
import type { Role } from '../../rules/access/roles.ts';
import { isOneOf } from '../../rules/fields.ts';
import { isPosCategorySort, isPosItemSort } from '../../rules/pos-sort.ts';
import { refuse } from '../../rules/refusal.ts';
import { getCountryByCode } from '../../rules/regional/countries.ts';
import { canonicalCurrencyCode } from '../../rules/regional/currencies.ts';
import { isLocalePreferenceKey } from '../../rules/regional/locale-preferences.ts';
import { isValidTimeZone } from '../../rules/regional/time-zones.ts';
import { emit } from '../events.ts';
import { isCloudDeletionBlocking } from './cloud-deletion.ts';
import { isAllowedWildcardKey } from './keys.ts';
import { isOrdersLayout, isThemeMode } from './preferences.ts';
import { readLanguagePolicy } from './printing.ts';
import { readPublicSetting, type Setting } from './read-settings.ts';
import { assertCurrencyUnchanged, getStoredCountry, readLocalePreference } from './regional.ts';
import { INVALID_LOCATION, readBusinessPhone } from './store-profile.ts';
import { boolFlag } from './values.ts';

interface WriteContext {
  /**
   * Consulted for `multi_counter_enabled` alone; the other rules here do not depend on who is
   * writing.
   */
  role: Role;
  /** The canonical text of a bill template that can be printed now, else null. Templates are in a higher layer. */
  availableBillTemplate(value: unknown): string | null;
}

/** Writes one setting by its key, with the checks and the companion writes that the key has. */
export function writeSetting(key: string, sent: unknown, context: WriteContext): Setting {
  if (!isAllowedWildcardKey(key)) refuse(403, 'This setting cannot be updated via wildcard route');
  // Null gets past this test, as it is a value that can be stored; only an absent value is
  // refused.
  if (sent === undefined) refuse(400, 'Value is required');
  const checked = checkedValue(key, sent, context);
  // Null is kept out of `settingText` so that it reaches the row as null and not as some text.
  const value = checked === null ? null : settingText(checked);

  return withTxn(() => {
    // Gets the value as sent besides the text to store, because the `kds_enabled` case interprets
    // the switch with `boolFlag`.
    writeCompanions(key, value, sent);
    upsertSetting(key, value);
    emit('settingWritten', { key, value });
    return readPublicSetting(key);
  });
}

/** The value to store. A key without a rule takes whatever was sent. */
function checkedValue(key: string, value: unknown, context: WriteContext): unknown {
  // Hands back the value just as it was sent. Rules that store a different form, such as a
  // canonical code, return their own result instead.
  const accept = (valid: boolean, message: string) => (valid ? value : refuse(400, message));
  // These two groups are recognised by their own tests and not by a case, so they are settled
  // before the switch.
  if (LANGUAGE_POLICY_SETTING_KEYS.has(key)) return readLanguagePolicy(key, value);
  if (isLocalePreferenceKey(key)) return readLocalePreference(key, value, getStoredCountry());

  switch (key) {
    case 'bill_template':
      return context.availableBillTemplate(value) ?? refuse(400, 'Unsupported bill template');
    case 'theme_mode':
      return accept(isThemeMode(value), 'Invalid theme_mode value');
    case 'orders_layout':
      return accept(isOrdersLayout(value), 'orders_layout must be "split" or "cards"');
    case 'pos_category_sort':
      return accept(isPosCategorySort(value), 'pos_category_sort must be "saved", "name" or "popular"');
    case 'pos_item_sort':
      return accept(
        isPosItemSort(value),
        'pos_item_sort must be "saved", "name", "price_asc", "price_desc" or "popular"',
      );
    case 'multi_counter_enabled':
      // The role comes before the value, so anyone but the owner gets the 403 even when the value
      // is invalid too.
      requireCounterOwner(context.role);
      return readStrictBoolean(key, value);
    case 'require_open_shift':
    case 'cash_handover_at_close':
    case 'card_transaction_id_required':
      return readStrictBoolean(key, value);
    case 'diagnostics_consent':
    case 'diagnostics_transmission_enabled':
      return readDiagnosticsChoice(value);
    case 'currency':
      return readSameCurrency(value);
    case 'country':
      // Stores the code from the country table, not the spelling that was sent.
      return (typeof value === 'string' && getCountryByCode(value)?.code) || refuse(400, INVALID_LOCATION);
    case 'timezone':
      return accept(isValidTimeZone(value), INVALID_LOCATION);
    case 'business_phone':
      return readBusinessPhone(value, getStoredCountry());
    default:
      return value;
  }
}

function readStrictBoolean(key: string, value: unknown): string {
  // Stricter than `boolFlag`: true and 'true' are both stored as 'true', but 1 or 'yes' is
  // refused.
  return isOneOf([true, false, 'true', 'false'], value) ? String(value) : refuse(400, `${key} must be a boolean`);
}

function readDiagnosticsChoice(value: unknown): boolean {
  // Any word that `boolFlag` does not count as on reads as a refusal of consent, so 'maybe' gives
  // false. Switching off is possible at any time; only switching on is held back while a cloud
  // deletion blocks it.
  const allowed = boolFlag(value) === 'true';
  if (allowed && isCloudDeletionBlocking(getSettingValue('cloud_deletion_status'))) {
    refuse(409, 'cloud_deletion_pending');
  }
  return allowed;
}

function readSameCurrency(value: unknown): string {
  // Made canonical before the comparison, which is exact. What gets through equals the stored
  // currency, so this key can be sent but not changed here.
  const currency = canonicalCurrencyCode(value) ?? refuse(400, 'Invalid currency');
  assertCurrencyUnchanged(currency);
  return currency;
}

/** What must change together with a key. It runs while the key still has its old value. */
function writeCompanions(key: string, value: string | null, sent: unknown): void {
  switch (key) {
    case 'kds_enabled':
      // A pairing code shown before the display was switched off must not work once it is back on.
      if (isKdsEnabled() && boolFlag(sent) === 'false') sql('DELETE FROM kds_pairing_tokens').run();
      break;
    case 'diagnostics_consent':
    case 'diagnostics_transmission_enabled':
      // Each write of either switch gets a fresh change id and is marked as pending, even when the
      // value stays the same.
      upsertSettings({
        diagnostics_settings_explicit: true,
        diagnostics_consent_sync_pending: true,
        diagnostics_consent_change_id: randomUUID(),
      });
      break;
    case 'telemetry_enabled':
      // Both keys get the same text, so the two cannot drift apart through this route.
      upsertSetting('anonymous_data_consent', value);
      break;
  }
}

/** Only the owner may configure multi-counter checkout: both its switch and its counters. */
export function requireCounterOwner(role: string): void {
  if (role !== 'owner') refuse(403, 'Only the store owner can modify counter configuration');
}
