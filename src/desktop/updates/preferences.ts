import { getSettingValue, isSettingNotFalse, upsertSetting } from '../../db/settings/settings-store.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { prereleaseChannelOf } from './states.ts';

const AUTO_UPDATE_CHECK_SETTING_KEY = 'updates.auto_check_enabled';
const BETA_CHANNEL_SETTING_KEY = 'updates.beta_channel_enabled';

/** Governs the check at start alone; a manual one always runs. */
export function readAutoUpdateCheckEnabled(): boolean {
  try {
    return isSettingNotFalse(AUTO_UPDATE_CHECK_SETTING_KEY);
  } catch (error) {
    log.warn('[Update] Could not read automatic update preference; checking anyway:', error);
    return true;
  }
}

/** Until the owner has chosen, a beta build follows the beta channel and any other the stable one. */
export function readBetaChannelEnabled(): boolean {
  try {
    const stored = getSettingValue(BETA_CHANNEL_SETTING_KEY);
    return stored === 'true' || (stored !== 'false' && prereleaseChannelOf(host().version) === 'beta');
  } catch (error) {
    log.warn('[Update] Could not read beta-channel preference; using stable:', error);
    return false;
  }
}

export function writeAutoUpdateCheckEnabled(enabled: boolean): void {
  upsertSetting(AUTO_UPDATE_CHECK_SETTING_KEY, String(enabled));
}

export function writeBetaChannelEnabled(enabled: boolean): void {
  upsertSetting(BETA_CHANNEL_SETTING_KEY, String(enabled));
}
