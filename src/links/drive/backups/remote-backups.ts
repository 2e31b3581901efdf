import {
  type BackupCursor,
  type BackupPageOptions,
  decodeBackupCursor,
  newestFirst,
} from '../../../backup/files/pagination.ts';
import { getCurrentSchemaVersion } from '../../../db/connection.ts';
import { host } from '../../../platform/host.ts';
import { encodeBackupCursor } from '../../../rules/backup-names.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { getAuthorizedClient } from '../account/authorization.ts';
import { readTokenEnvelope } from '../account/token-store.ts';
import { isUnusableDestination } from '../destinations.ts';
import { fail } from '../errors.ts';
import type { DriveItem } from '../google/client.ts';
import { appProperties, listFilesInDestination, markOf } from '../google/items.ts';
import { ensureInstallationMarker } from '../installation-marker.ts';
import { driveQueue } from '../queue.ts';
import { readOwnedDestinations, safeId } from '../settings.ts';
import { BACKUP_KINDS, type BackupKind } from './job-record.ts';
import { isSha256 } from './pending-upload.ts';

export const BACKUP_MIME_TYPE = 'application/x-sqlite3';

export interface RemoteBackup {
  readonly id: string;
  readonly name: string;
  readonly kind: BackupKind;
  readonly created_at: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly schema_version: number;
  readonly app_version: string;
  readonly destination_folder_id: string;
  /** This installation can restore it. */
  readonly compatible: boolean;
}

/** This installation's backups in all its folders, newest first. Every page asks Drive afresh. */
export async function listRemoteBackupsPage({ limit, cursor }: BackupPageOptions) {
  const after = cursor === undefined ? undefined : decodeBackupCursor(cursor);
  const all = await driveQueue.queueOperation(listRemoteBackups);
  const rest = all
    .filter((backup) => !after || newestFirst(after, placeOf(backup)) < 0)
    .sort((one, other) => newestFirst(placeOf(one), placeOf(other)));
  const backups = rest.slice(0, limit);
  const last = backups.length < rest.length ? backups.at(-1) : undefined;
  return { backups, nextCursor: last ? encodeBackupCursor(last.created_at, last.id) : null, hasMore: Boolean(last) };
}

/** Reads a backup's details from a Drive file's properties. Undefined when they do not describe a valid backup. */
export function toRemoteBackup(file: DriveItem): RemoteBackup | undefined {
  const properties = appProperties(file);
  const { mirel_backup_kind: kind, mirel_sha256: sha256, mirel_app_version: app_version } = properties;
  const destination_folder_id = properties.mirel_destination_folder_id;
  const bytes = Number(properties.mirel_byte_count || file.size);
  const schema_version = Number(properties.mirel_schema_version || Number.NaN);
  if (!safeId(file.id) || !safeId(destination_folder_id) || file.mimeType !== BACKUP_MIME_TYPE) return undefined;
  if (!isOneOf(BACKUP_KINDS, kind) || !isSha256(sha256) || !app_version) return undefined;
  if (!Number.isInteger(schema_version) || !Number.isInteger(bytes) || bytes <= 0) return undefined;
  if (file.size && Number(file.size) !== bytes) return undefined;
  return {
    id: file.id,
    name: file.name || 'Harbrin backup',
    kind,
    created_at: createdAtOf(file),
    bytes,
    sha256,
    schema_version,
    app_version,
    destination_folder_id,
    compatible: compareAppVersions(app_version, host().version) <= 0 && schema_version <= getCurrentSchemaVersion(),
  };
}

export function createdAtOf(file: DriveItem): string {
  return file.createdTime || appProperties(file).mirel_backup_created_at || '';
}

/** 1 when the left is newer, -1 when it is older, and NaN when the two cannot be compared. */
function compareAppVersions(left: string, right: string): number {
  const [one, other] = [left, right].map((text) => /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(text.trim()));
  if (!one || !other) return left === right ? 0 : Number.NaN;
  const differences = [1, 2, 3].map((place) => Number(one[place] ?? 0) - Number(other[place] ?? 0));
  return Math.sign(differences.find(Boolean) ?? 0);
}

async function listRemoteBackups(signal: AbortSignal): Promise<RemoteBackup[]> {
  const boundTo = readTokenEnvelope()?.installation_id;
  if (boundTo && boundTo !== ensureInstallationMarker()) fail('reauth_required');
  const drive = await getAuthorizedClient(signal);
  const backups = [];
  for (const folderId of readOwnedDestinations()) {
    try {
      for await (const file of listFilesInDestination(drive, folderId, markOf(drive))) {
        const backup = toRemoteBackup(file);
        if (backup?.destination_folder_id === folderId) backups.push(backup);
      }
    } catch (error) {
      if (!isUnusableDestination(error)) throw error;
    }
  }
  return backups;
}

function placeOf({ created_at, id }: RemoteBackup): BackupCursor {
  return { createdAt: created_at, id };
}
