import { randomUUID } from 'node:crypto';
import { now, parseDbTimestamp } from '../timestamps.ts';
import { newDeviceSecret, posHashOf } from './cloud-defaults.ts';
import { getSettingValue, insertSettingIfMissing, upsertSetting } from './settings-store.ts';

/** This installation's identity in the cloud. A stored hash is kept even when a new secret has to be made. */
export function ensureCloudIdentity(): { posHash: string; deviceSecret: string } {
  const deviceSecret = ensureSetting('cloud_device_secret', newDeviceSecret);
  const posHash = ensureSetting('cloud_pos_hash', () => posHashOf(deviceSecret));
  insertSettingIfMissing('cloud_device_created_at', now());
  return { posHash, deviceSecret };
}

/** The companion app's pairing code while it is valid. It is kept because the cloud hands it out only once. */
export function getCachedPairingCode(): { code: string; expiresAt: string } | null {
  const code = getSettingValue('mobile_pairing_code');
  const expiresAt = getSettingValue('mobile_pairing_code_expires_at');
  if (!code || !expiresAt || parseDbTimestamp(expiresAt).getTime() <= Date.now()) return null;
  return { code, expiresAt };
}

export function setCachedPairingCode(code: string, expiresAt: string): void {
  upsertSetting('mobile_pairing_code', code);
  upsertSetting('mobile_pairing_code_expires_at', expiresAt);
}

/** Random, so that it says nothing about the store or the device. */
export function ensureTelemetryAnonId(): string {
  return ensureSetting('telemetry_anon_id', randomUUID);
}

export function upsertTelemetryLastPing(): void {
  upsertSetting('telemetry_last_ping_at', now());
}

function ensureSetting(key: string, make: () => string): string {
  const stored = getSettingValue(key);
  if (stored) return stored;
  const made = make();
  upsertSetting(key, made);
  return made;
}
