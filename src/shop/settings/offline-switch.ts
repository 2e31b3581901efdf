import { notifyOfflineModeEnabled, OFFLINE_MODE_SETTING } from '../../platform/offline-mode.ts';
import { refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { saveSettings } from './values.ts';

/**
 * Stores the switch and tells the outside links, even when the value did not change. It is stored first, so that a link
 * that checks it while closing does not start again.
 */
export function switchOfflineMode(offline: unknown): void {
  if (typeof offline !== 'boolean') refuse(400, 'offline_mode must be a boolean');
  saveSettings({ [OFFLINE_MODE_SETTING]: offline });
  emit('offlineModeSwitched', { offline });
  if (offline) notifyOfflineModeEnabled();
}
