/*
 * Reads and saves two WhatsApp settings: the automation configuration, stored as one JSON text,
 * and the group filter. An automation patch is merged into the configuration as it is stored at
 * that moment, and the merged whole is written back.
 */
import { getSettingValue, isSettingNotFalse, upsertSetting } from '../../db/settings/settings-store.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import {
  normalizeWhatsAppAutomationConfig,
  patchAutomationConfig,
  type WhatsAppAutomationConfig,
} from '../../rules/whatsapp/automation-config.ts';
import { saveSettings } from '../../shop/settings/values.ts';
import { forgetAutomationHolds } from './state.ts';

const WHATSAPP_AUTOMATION_SETTING_KEY = 'whatsapp_automation_config';

/** Read afresh each time, so that a save takes effect everywhere at once. */
export function getAutomationConfig(): WhatsAppAutomationConfig {
  return normalizeWhatsAppAutomationConfig(getSettingValue(WHATSAPP_AUTOMATION_SETTING_KEY));
}

export function saveAutomationConfig(patch: Fields): WhatsAppAutomationConfig {
  const config = patchAutomationConfig(getAutomationConfig(), patch);
  upsertSetting(WHATSAPP_AUTOMATION_SETTING_KEY, JSON.stringify(config));
  // These holds arose under the old rules. Without this, a recipient could stay skipped after the
  // rules had changed.
  forgetAutomationHolds();
  return config;
}

export function isGroupFilterOn(): boolean {
  return isSettingNotFalse('whatsapp_filter_groups');
}

export function saveGroupFilter(filterGroups: unknown): boolean {
  // Nothing is converted: the text 'false' or a 0 is refused.
  if (typeof filterGroups !== 'boolean') refuse(400, 'filterGroups must be a boolean');
  saveSettings({ whatsapp_filter_groups: filterGroups });
  return filterGroups;
}
