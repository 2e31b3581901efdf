import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { getSettingValue, upsertSetting } from '../../src/db/settings/settings-store.ts';
import { host } from '../../src/platform/host.ts';
import { clearJWTSecretCache, getJWTSecret } from '../../src/shop/identity/jwt-secret.ts';
import { useRegister } from '../support/register.ts';

const MARKER = 'safe-storage:v1';
const register = useRegister();
const file = () => join(register.dataDir, 'jwt-secret.enc');
const row = () => getSettingValue('jwt_secret');

function afterRestart(): string {
  clearJWTSecretCache();
  return getJWTSecret();
}

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it('keeps a new secret in a private encrypted file, and replaces one that has become unreadable', () => {
  const secret = getJWTSecret();
  expect(secret).toMatch(/^[0-9a-f]{64}$/);
  expect([row(), statSync(file()).mode & 0o777, afterRestart()]).toEqual([MARKER, 0o600, secret]);

  writeFileSync(file(), 'damaged');
  const replacement = afterRestart();
  expect(replacement).not.toBe(secret);
  expect([row(), afterRestart()]).toEqual([MARKER, replacement]);
});

it('moves a plain secret out of the database only once the file holds it', () => {
  upsertSetting('jwt_secret', 'old');
  vi.spyOn(host().secureStorage, 'decryptString').mockReturnValueOnce('garbled');
  expect([getJWTSecret(), row()]).toEqual(['old', 'old']);
  expect([afterRestart(), row(), afterRestart()]).toEqual(['old', MARKER, 'old']);
});

it('waits for secure storage to come back rather than ending every session', () => {
  const secret = getJWTSecret();
  const storage = vi.spyOn(host().secureStorage, 'isEncryptionAvailable').mockReturnValue(false);
  expect(afterRestart).toThrow('Database not ready — authentication unavailable');
  storage.mockRestore();
  expect(getJWTSecret()).toBe(secret);
});

it('takes the secret back into the database in a development run', () => {
  const secret = getJWTSecret();
  vi.spyOn(host(), 'isInstalled', 'get').mockReturnValue(false);
  expect([afterRestart(), row()]).toEqual([secret, secret]);
});

it('stores nothing while the environment supplies the secret', () => {
  vi.stubEnv('JWT_SECRET', 'given');
  expect([getJWTSecret(), row()]).toEqual(['given', null]);
});
