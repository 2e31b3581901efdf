import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { clearJWTSecretCache } from '../../src/shop/identity/jwt-secret.ts';
import { clearLoginRateLimits } from '../../src/shop/identity/login-lockout.ts';
import { forgetMasterPinAttempts } from '../../src/shop/identity/master-pin.ts';
import { forgetPasswordChangeAttempts } from '../../src/shop/identity/password-change.ts';
import { forgetPinAttempts } from '../../src/shop/identity/pin-attempts.ts';
import { clearInMemoryRevokedTokens } from '../../src/shop/identity/revocation.ts';
import { clearUserAuthCache } from '../../src/shop/identity/user-status.ts';

/** Forgets what a restart forgets about who may sign in: caches, lockouts and attempt counters. */
export function forgetIdentityState(): void {
  clearJWTSecretCache();
  clearUserAuthCache();
  clearInMemoryRevokedTokens();
  clearLoginRateLimits();
  forgetPinAttempts();
  forgetMasterPinAttempts();
  forgetPasswordChangeAttempts();
}

/** Saves the data folder's encrypted files, including the Master PIN, and returns a function that restores them. */
export function snapshotSecureFiles(dataDir: string): () => void {
  const list = () => readdirSync(dataDir).flatMap((name) => (name.endsWith('.enc') ? [join(dataDir, name)] : []));
  const contents = list().map((path) => [path, readFileSync(path)] as const);
  return () => {
    for (const path of list()) rmSync(path, { recursive: true });
    for (const [path, content] of contents) writeFileSync(path, content, { mode: 0o600 });
  };
}
