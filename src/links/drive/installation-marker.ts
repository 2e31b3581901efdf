import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '../../platform/atomic-file.ts';
import { host } from '../../platform/host.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { safeId } from './settings.ts';

/** Tags every Drive item of this installation. It lies outside the database, so that it outlives a restore. */
export function ensureInstallationMarker(): string {
  const path = join(host().dataDir, 'google-drive-installation.marker');
  const existing = readMarker(path);
  if (safeId(existing)) return existing;
  const marker = randomUUID();
  writeFileAtomically(path, marker);
  if (readMarker(path) !== marker) throw new Error('Google Drive installation marker persistence failed');
  return marker;
}

function readMarker(path: string): string | undefined {
  return unlessUnreadable(() => readFileSync(path, 'utf8').trim());
}
