import { randomBytes } from 'node:crypto';
import { assertDatabaseAccessOpen } from '../../db/connection.ts';
import { getSettingValue, upsertSetting } from '../../db/settings/settings-store.ts';
import { envText } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { isSecureStorageAvailable, readSecureFile, writeSecureFile } from '../../platform/secure-file.ts';

/** The value of the settings row while the secret itself is in the encrypted file. */
const JWT_SECRET_SAFE_STORAGE_MARKER = 'safe-storage:v1';

const SETTING = 'jwt_secret';
const FILE = 'jwt-secret.enc';
const NOT_PERSISTED = 'JWT secret write did not persist';

/** Holds only a secret that was read from storage. With an unsaved one, tokens would be invalid after a restart. */
let cached: string | undefined;

/** The secret under which every bearer token of this installation is signed. Made on first use. */
export function getJWTSecret(): string {
  try {
    cached ??= envText('JWT_SECRET') ?? loadSecret();
    return cached;
  } catch (error) {
    log.error('[Auth] Database not ready — JWT secret unavailable:', error);
    throw new Error('Database not ready — authentication unavailable');
  }
}

/** Call it whenever the database's contents have been replaced. */
export function clearJWTSecretCache(): void {
  cached = undefined;
}

function loadSecret(): string {
  assertDatabaseAccessOpen();
  const stored = getSettingValue(SETTING);
  if (!stored) return createSecret();
  if (stored === JWT_SECRET_SAFE_STORAGE_MARKER) return secretBehindMarker();
  if (moveToSecureStorage(stored)) log.info('[Auth] Moved JWT secret to OS-backed secure storage');
  return stored;
}

function createSecret(): string {
  const fresh = generateSecret();
  const secret = moveToSecureStorage(fresh) ? readSecureFile(FILE) : storeInPlainText(fresh);
  if (!secret) throw new Error(NOT_PERSISTED);
  log.info('[Auth] Generated new JWT secret for this install');
  return secret;
}

function secretBehindMarker(): string {
  if (!isSecureStorageAvailable()) {
    throw new Error('JWT secret is held in OS secure storage, which is unavailable in this process');
  }
  const readable = readSecureFile(FILE);
  const secret = readable ?? generateSecret();
  if (!host().isInstalled) {
    storeInPlainText(secret);
    log.info('[Auth] Recovered JWT secret from development secure storage to SQLite');
  } else if (!readable) {
    // Every session ends, but signing in stays possible.
    if (!writeSecureSecret(secret)) throw new Error(NOT_PERSISTED);
    log.warn('[Auth] Secure JWT secret was unreadable; generated a new one');
  }
  return secret;
}

/** The row gets the marker only after the file is written. A development run keeps its secret in the row. */
function moveToSecureStorage(secret: string): boolean {
  if (!host().isInstalled || !isSecureStorageAvailable() || !writeSecureSecret(secret)) return false;
  upsertSetting(SETTING, JWT_SECRET_SAFE_STORAGE_MARKER);
  return true;
}

function writeSecureSecret(secret: string): boolean {
  try {
    writeSecureFile(FILE, secret);
    return readSecureFile(FILE) === secret;
  } catch {
    return false;
  }
}

function storeInPlainText(secret: string): string {
  upsertSetting(SETTING, secret);
  if (getSettingValue(SETTING) !== secret) throw new Error(NOT_PERSISTED);
  return secret;
}

function generateSecret(): string {
  return randomBytes(32).toString('hex');
}
