import { getSettingValue } from '../../db/settings/settings-store.ts';
import { host } from '../../platform/host.ts';

const ENCRYPTED_PREFIX = 'enc:';

/** The form in which a secret is stored in a settings row. Throws rather than let it be stored in the clear. */
export function sealSecret(secret: string): string {
  if (secret === '') return '';
  const { secureStorage } = host();
  if (!secureStorage.isEncryptionAvailable()) throw new Error('Secure storage is not available');
  return ENCRYPTED_PREFIX + secureStorage.encryptString(secret).toString('base64');
}

/** A value from before secrets were encrypted is read as it is; one that was encrypted elsewhere reads as empty. */
export function unsealSecret(stored: string): string {
  if (!stored.startsWith(ENCRYPTED_PREFIX)) return stored;
  try {
    return host().secureStorage.decryptString(Buffer.from(stored.slice(ENCRYPTED_PREFIX.length), 'base64'));
  } catch {
    return '';
  }
}

export function readSecretSetting(key: string): string {
  return unsealSecret(getSettingValue(key) ?? '');
}
