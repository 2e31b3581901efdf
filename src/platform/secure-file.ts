import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from './atomic-file.ts';
import { host } from './host.ts';

// A secure file lies in the data folder and holds one text, exactly as the host's secure storage encrypted it.

export function isSecureStorageAvailable(): boolean {
  try {
    return host().secureStorage.isEncryptionAvailable();
  } catch {
    return false;
  }
}

/** For the tokens of outside accounts. A Linux desktop without a keyring encrypts with a fixed key; that does not count. */
export function hasProtectedKeyStore(): boolean {
  try {
    const backend = host().secureStorage.getSelectedStorageBackend?.();
    return isSecureStorageAvailable() && backend !== 'basic_text' && backend !== '';
  } catch {
    return false;
  }
}

export function secureFileExists(name: string): boolean {
  return existsSync(pathOf(name));
}

/** Undefined when the file is missing, empty, damaged or was encrypted elsewhere. */
export function readSecureFile(name: string): string | undefined {
  try {
    return host().secureStorage.decryptString(readFileSync(pathOf(name))) || undefined;
  } catch {
    return undefined;
  }
}

/** A write that fails leaves the old content. */
export function writeSecureFile(name: string, text: string): void {
  writeFileAtomically(pathOf(name), host().secureStorage.encryptString(text));
}

/** A file that is already gone is no error. */
export function deleteSecureFile(name: string): void {
  rmSync(pathOf(name), { force: true });
}

function pathOf(name: string): string {
  return join(host().dataDir, name);
}
