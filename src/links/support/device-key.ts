import { randomBytes, randomUUID } from 'node:crypto';
import { isSecureStorageAvailable } from '../../platform/secure-file.ts';
import { fieldsOf } from '../../rules/fields.ts';
import { sealSecret, unsealSecret } from '../../shop/settings/secret-settings.ts';

/** The till's credential for the edition cloud. It is never logged, sent in a response or put in the database. */
export interface DeviceKey {
  readonly id: string;
  readonly secret: string;
}

export function newDeviceKey(): DeviceKey {
  return { id: randomUUID(), secret: randomBytes(32).toString('hex') };
}

export function deviceHeaders({ id, secret }: DeviceKey): Record<string, string> {
  return { 'x-pellic-device-id': id, 'x-pellic-device-key': secret };
}

/** The form in which a key is written to its file. */
export function sealDeviceKey(key: DeviceKey): DeviceKey {
  return isSecureStorageAvailable() ? { ...key, secret: sealSecret(key.secret) } : key;
}

/** Null for anything but a key, and for one that was encrypted elsewhere. */
export function unsealDeviceKey(stored: unknown): DeviceKey | null {
  const { id, secret } = fieldsOf(stored);
  const plain = typeof secret === 'string' ? unsealSecret(secret) : null;
  return typeof id === 'string' && plain ? { id, secret: plain } : null;
}
