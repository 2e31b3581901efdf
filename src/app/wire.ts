import { getSettingValue } from '../db/settings-store.ts';
import { OFFLINE_MODE_SETTING, storedOfflineMode } from '../platform/offline-mode.ts';

/** Fills the seams and subscribes to the shop's events. Runs once, before the database opens. */
export function wire(): void {
  storedOfflineMode.provide(() => getSettingValue(OFFLINE_MODE_SETTING));
}
