import { notifyOfflineModeEnabled, OFFLINE_MODE_SETTING } from '../../platform/offline-mode.ts';
import { refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { saveSettings } from './values.ts';

/**
 * Stores the switch, then has the outside links follow it, also when it already stood that way. The flag is stored
 * first so that a link which checks it while closing down does not start again.
 */
export function switchOfflineMode(offline: unknown): void {
  if (typeof offline !== 'boolean') refuse(400, 'offline_mode must be a boolean');
  saveSettings({ [OFFLINE_MODE_SETTING]: offline });
  emit('offlineModeSwitched', { offline });
  if (offline) notifyOfflineModeEnabled();
}
