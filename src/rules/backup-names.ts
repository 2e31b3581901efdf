import { CodedError } from './errors.ts';

/** An instant in ISO 8601, without the characters that a file name cannot or should not hold. */
export function fileNameTime(instant: Date): string {
  return instant.toISOString().replace(/[:.]/g, '-');
}

export function restoreSafetyCopyName(createdAt: Date, schemaVersion: number): string {
  return `mirel-backup-${fileNameTime(createdAt)}-pre-restore-v${schemaVersion}.db`;
}

export function isRestoreSafetyCopyName(fileName: string): boolean {
  return fileName.startsWith('mirel-backup-') && fileName.includes('-pre-restore-') && fileName.endsWith('.db');
}

/** A backup's schema version. Only one form is valid: decimal digits without a leading zero. */
export function parseCanonicalSchemaVersion(value: unknown): number | null {
  if (typeof value !== 'string' || !/^(0|[1-9]\d*)$/.test(value)) return null;
  return Number.isSafeInteger(Number(value)) ? Number(value) : null;
}

/** Marks a place in the list of backups by a backup's time and file name. */
export function encodeBackupCursor(createdAt: string, id: string): string {
  return Buffer.from(JSON.stringify({ createdAt, id })).toString('base64url');
}

export function createInvalidBackupPaginationError(message: string): CodedError {
  return new CodedError('ERR_INVALID_BACKUP_PAGINATION', message);
}
