import { clearJWTSecretCache } from '../../shop/identity/jwt-secret.ts';
import { clearInMemoryRevokedTokens } from '../../shop/identity/revocation.ts';
import { clearUserAuthCache } from '../../shop/identity/user-status.ts';
import { type BoundaryOptions, replacementBoundary } from './boundary.ts';

/** Runs a replacement of the database inside the boundary. It calls `completeReplacement` once it has committed. */
export async function withReplacementBoundary<T>(replace: () => Promise<T>, options?: BoundaryOptions): Promise<T> {
  await replacementBoundary.prepareForDatabaseRestore(options);
  try {
    return await replace();
  } finally {
    replacementBoundary.releaseDatabaseRestore();
  }
}

export function completeReplacement(): { cleanupPending: boolean } {
  const { cleanupPending } = replacementBoundary.completeDatabaseRestore();
  clearAuthenticationCaches();
  return { cleanupPending };
}

/** Makes every session be checked again, against the new data. */
export function clearAuthenticationCaches(): void {
  clearUserAuthCache();
  clearInMemoryRevokedTokens();
  clearJWTSecretCache();
}
