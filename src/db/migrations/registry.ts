import type { Migration } from './migration.ts';
import { VERSIONS_1_TO_50 } from './versions-001-050.ts';
import { VERSIONS_51_TO_100 } from './versions-051-100.ts';
import { VERSIONS_FROM_101 } from './versions-from-101.ts';

/**
 * The schema's whole history, numbered from 1 without a gap. It is append-only: shops have databases and backups at
 * every one of these versions, so a change is a new entry and never an edit of an old one.
 */
export const MIGRATIONS: readonly Migration[] = [...VERSIONS_1_TO_50, ...VERSIONS_51_TO_100, ...VERSIONS_FROM_101];

/** The highest schema version that this build supports. */
export const LATEST_SCHEMA_VERSION = MIGRATIONS.at(-1)?.version ?? 0;
