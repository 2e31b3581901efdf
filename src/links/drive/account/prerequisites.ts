import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../platform/digest.ts';
import { envText } from '../../../platform/environment.ts';
import { packageRoot } from '../../../platform/package-root.ts';
import { hasProtectedKeyStore } from '../../../platform/secure-file.ts';
import { type Fields, fieldsOf, parseJson, trimmedText } from '../../../rules/fields.ts';
import { fail } from '../errors.ts';
import type { ClientCredentials } from '../google/client.ts';

/** A sign-in needs an OAuth client, which the operator supplies, and a safe place for its tokens. */
export function requirePrerequisites(): ClientCredentials {
  const credentials = readClientCredentials() ?? fail('configuration_unavailable');
  if (!hasProtectedKeyStore()) fail('secure_storage_unavailable');
  return credentials;
}

export function isGoogleDriveConfigured(): boolean {
  return readClientCredentials() !== undefined;
}

/** Tells one OAuth client from another without naming it. Empty while there is none. */
export function clientIdFingerprint(credentials = readClientCredentials()): string {
  return credentials ? sha256Hex(credentials.clientId).slice(0, 16) : '';
}

function readClientCredentials(): ClientCredentials | undefined {
  const environment = trimmed({
    clientId: envText('GOOGLE_DRIVE_CLIENT_ID'),
    clientSecret: envText('GOOGLE_DRIVE_CLIENT_SECRET'),
  });
  const credentials = environment.clientId || environment.clientSecret ? environment : trimmed(readClientFile());
  return credentials.clientId && credentials.clientSecret ? credentials : undefined;
}

function readClientFile(): Fields {
  if (envText('ELECTRON_RUN_AS_NODE')) return {};
  try {
    return fieldsOf(parseJson(readFileSync(join(packageRoot(), 'google-drive-client.json'), 'utf8')));
  } catch {
    return {};
  }
}

function trimmed({ clientId, clientSecret }: Fields): ClientCredentials {
  return { clientId: trimmedText(clientId), clientSecret: trimmedText(clientSecret) };
}
