import type { Soundness } from '../../../backup/soundness.ts';
import { HOUR_MS, MINUTE_MS } from '../../../rules/durations.ts';
import { fieldsOf, isOneOf, parseJson } from '../../../rules/fields.ts';
import type { DriveErrorCode } from '../errors.ts';
import { safeId, store, stored } from '../settings.ts';
import { BACKUP_KINDS, type BackupKind } from './job-record.ts';

const BACKUP_RETRY_BASE_MS = 5 * MINUTE_MS;
const BACKUP_RETRY_MAX_MS = HOUR_MS;

/** A retry cannot fix these errors, so the upload waits for the owner. */
export const PAUSING_CODES = [
  'destination_required',
  'destination_invalid',
  'reauth_required',
  'permission_denied',
  'duplicate_upload',
] as const satisfies DriveErrorCode[];

/** A snapshot that is not on Drive yet. Every retry sends this same one. */
export interface PendingUpload {
  /** Names the run on Drive, so that an upload whose answer was lost is recognised. */
  readonly run_id: string;
  readonly kind: BackupKind;
  readonly local_path: string;
  readonly sha256: string;
  readonly byte_count: number;
  readonly schema_version: number;
  readonly app_version: string;
  readonly backup_created_at: string;
  readonly destination_folder_id: string;
  readonly attempt_count: number;
  /** Null while retries are paused. */
  readonly next_retry_at: string | null;
  /** Missing until the snapshot has been checked. */
  readonly soundness?: Soundness | undefined;
  /** When enough old backups had been deleted for it, although Google still refused it. */
  readonly room_made_at?: string;
}

export function readPendingUpload(): PendingUpload | undefined {
  const pending = parseJson(stored('google_drive_pending_upload'));
  return isPendingUpload(pending) ? pending : undefined;
}

/** Stores the upload, and its retry time both in the record and for the status. */
export function storePendingUpload(pending: PendingUpload, retryAt: string | null = nextBackupRetryAt(pending)): void {
  store({
    google_drive_pending_upload: { ...pending, next_retry_at: retryAt },
    google_drive_next_retry_at: retryAt ?? '',
  });
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

export function isTime(text: string | null): text is string {
  return !Number.isNaN(Date.parse(text ?? ''));
}

function nextBackupRetryAt({ attempt_count }: PendingUpload): string {
  const attempts = Number.isInteger(attempt_count) && attempt_count > 0 ? attempt_count : 1;
  return new Date(Date.now() + Math.min(BACKUP_RETRY_MAX_MS, BACKUP_RETRY_BASE_MS * attempts)).toISOString();
}

function isPendingUpload(value: unknown): value is PendingUpload {
  const { run_id, kind, local_path, sha256, byte_count, destination_folder_id } = fieldsOf(value);
  return (
    safeId(run_id) &&
    isOneOf(BACKUP_KINDS, kind) &&
    typeof local_path === 'string' &&
    isSha256(sha256) &&
    Number.isInteger(byte_count) &&
    (destination_folder_id === '' || safeId(destination_folder_id))
  );
}
