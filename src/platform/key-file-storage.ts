import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { writeFileAtomically } from './atomic-file.ts';
import type { SecureStorage } from './host.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Secure storage without a keychain: a random key in a file that only this user can read. */
export function keyFileStorage(keyPath: string): SecureStorage {
  let cachedKey: Buffer | undefined;

  function key(): Buffer {
    if (!cachedKey) {
      if (!existsSync(keyPath)) writeFileAtomically(keyPath, randomBytes(KEY_BYTES));
      cachedKey = readFileSync(keyPath);
    }
    return cachedKey;
  }

  return {
    isEncryptionAvailable: () => true,

    encryptString(plainText) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, key(), iv);
      const body = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), body]);
    },

    decryptString(encrypted) {
      const decipher = createDecipheriv(CIPHER, key(), encrypted.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(encrypted.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      const body = encrypted.subarray(IV_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8');
    },
  };
}
