import { getSettingValue, upsertSetting } from '../../../db/settings/settings-store.ts';
import { log } from '../../../platform/log.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { fieldsOf } from '../../../rules/fields.ts';
import { type DeviceKey, sealDeviceKey, unsealDeviceKey } from '../device-key.ts';
import { readJsonFile, supportStatePath, writeStateFile } from '../state-files.ts';

const SUPPORT_REMOTE_SETTING = 'support_remote_access';
const DEVICE_FILE = 'support-remote.json';

interface PairedDevice extends DeviceKey {
  readonly via: 'code';
  /** The name that the cloud gave the pairing. */
  readonly label: string | null;
}

/** Allowed until the owner has declined. */
export function remoteAccessEnabled(): boolean {
  return getSettingValue(SUPPORT_REMOTE_SETTING) !== 'declined';
}

export function storeRemoteAccess(enabled: boolean): void {
  upsertSetting(SUPPORT_REMOTE_SETTING, enabled ? 'granted' : 'declined');
}

export function readDevice(): PairedDevice | null {
  try {
    const { device } = readJsonFile(supportStatePath(DEVICE_FILE));
    const key = unsealDeviceKey(device);
    const { label } = fieldsOf(device);
    return key && { ...key, via: 'code', label: typeof label === 'string' ? label : null };
  } catch (error) {
    log.warn(`[SupportRemote] ${DEVICE_FILE} unreadable: ${errorMessage(error)}`);
    return null;
  }
}

/** Null forgets the key. */
export function writeDevice(device: PairedDevice | null): void {
  writeStateFile(DEVICE_FILE, { device: device && sealDeviceKey(device) });
}
