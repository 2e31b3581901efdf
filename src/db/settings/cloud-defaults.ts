import { randomBytes } from 'node:crypto';
import { sha256Hex } from '../../platform/digest.ts';

/** Made on the machine and never shipped: 43 characters of base64url. */
export function newDeviceSecret(): string {
  return randomBytes(32).toString('base64url');
}

/** The installation's public name, which does not give its secret away. */
export function posHashOf(deviceSecret: string): string {
  return `pos_${sha256Hex(deviceSecret).slice(0, 40)}`;
}

/** These four are stored as "1" and "0". */
export const CLOUD_FLAGS = [
  'cloud_sync_enabled',
  'cloud_orders_enabled',
  'cloud_reports_enabled',
  'cloud_command_polling_enabled',
] as const;

/** The settings written whenever the cloud is switched off. They also withdraw consent to diagnostics and telemetry. */
export const SWITCHED_OFF = {
  ...Object.fromEntries(CLOUD_FLAGS.map((flag) => [flag, '0'])),
  diagnostics_consent: false,
  telemetry_enabled: false,
  anonymous_data_consent: false,
  cloud_services_disabled_by_user: true,
  cloud_connected: false,
};
