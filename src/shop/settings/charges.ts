import { getSettingValue, settingOr } from '../../db/settings/settings-store.ts';
import {
  type ChargeDefinition,
  CUSTOM_CHARGES_SETTING_KEY,
  normalizeChargeDefinitions,
  parseStoredChargeDefinitions,
} from '../../rules/charges/definitions.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { saveSettings } from './values.ts';

function currencyDecimals(): number {
  return getCurrencyFractionDigits(settingOr('currency', 'USD'));
}

/** The configured charges; none when the stored list is not valid as a whole. */
export function getChargeDefinitions(): ChargeDefinition[] {
  return parseStoredChargeDefinitions(getSettingValue(CUSTOM_CHARGES_SETTING_KEY), currencyDecimals());
}

/** Replaces the list of charges. Open orders pick the new list up at their next change. */
export function saveChargeDefinitions(input: unknown): ChargeDefinition[] {
  const definitions = normalizeChargeDefinitions(input, currencyDecimals());
  saveSettings({ [CUSTOM_CHARGES_SETTING_KEY]: definitions });
  return definitions;
}
