import { createInvalidBackupPaginationError } from '../../rules/backup-names.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';
import { compareTexts } from '../../rules/lists.ts';

/** Shared by the lists of managed and of remote backups. */
export interface BackupPageOptions {
  limit?: number;
  cursor?: string;
}

export interface BackupCursor {
  createdAt: string;
  id: string;
}

const MAX_PAGE_SIZE = 100;

export function newestFirst(one: BackupCursor, other: BackupCursor): number {
  return compareTexts(other.createdAt, one.createdAt) || compareTexts(other.id, one.id);
}

export function decodeBackupCursor(cursor: string): BackupCursor {
  const json = /^[\w-]+$/.test(cursor) ? Buffer.from(cursor, 'base64url').toString() : undefined;
  const { createdAt, id } = fieldsOf(parseJson(json));
  const isDate = typeof createdAt === 'string' && !Number.isNaN(Date.parse(createdAt));
  if (!isDate || typeof id !== 'string' || !id) throw createInvalidBackupPaginationError('Invalid backup cursor');
  return { createdAt, id };
}

export function assertBackupPageLimit(limit: number): void {
  if (!Number.isInteger(limit) || limit < 1 || limit > MAX_PAGE_SIZE) {
    throw createInvalidBackupPaginationError('Invalid backup pagination limit');
  }
}

/** Reads the two query values as they came; one that was given twice is a list, and is refused. */
export function parseBackupPaginationQuery(limit: unknown, cursor: unknown): BackupPageOptions {
  const options: BackupPageOptions = {};
  if (limit !== undefined) {
    options.limit = typeof limit === 'string' && /^\d+$/.test(limit) ? Number(limit) : Number.NaN;
    assertBackupPageLimit(options.limit);
  }
  if (cursor !== undefined) {
    options.cursor = typeof cursor === 'string' ? cursor : '';
    decodeBackupCursor(options.cursor);
  }
  return options;
}
