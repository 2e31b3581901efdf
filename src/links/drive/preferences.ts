import { type Fields, isOneOf, toNumber } from '../../rules/fields.ts';
import { fail } from './errors.ts';
import { driveQueue } from './queue.ts';
import { store, stored } from './settings.ts';

const DRIVE_WARNING_SETTING = 'google_drive_warning_acknowledged';
const FREQUENCIES = ['daily', 'weekly'] as const;
const DEFAULT_RETENTION = 7;
const MIN_RETENTION = 1;
const MAX_RETENTION = 100;

export type Frequency = (typeof FREQUENCIES)[number];

export function backupFrequency(): Frequency {
  return stored('google_drive_frequency') === 'weekly' ? 'weekly' : 'daily';
}

/** How many automatic backups are kept. A missing or invalid stored value is corrected. */
export function retentionFromSettings(): number {
  const text = stored('google_drive_retention_count');
  const parsed = Number.parseInt(text, 10);
  const count = isRetentionCount(parsed) ? parsed : DEFAULT_RETENTION;
  if (text !== String(count)) store({ google_drive_retention_count: count });
  return count;
}

export function updatePreferences({ frequency, retention_count }: Fields): void {
  if (driveQueue.operationRunning) fail('conflict');
  if (frequency !== undefined && !isOneOf(FREQUENCIES, frequency)) fail('preferences_invalid');
  const count = retention_count === undefined ? undefined : toNumber(retention_count);
  if (count !== undefined && !isRetentionCount(count)) fail('preferences_invalid');
  store({ google_drive_frequency: frequency, google_drive_retention_count: count });
}

export function isWarningAcknowledged(): boolean {
  return stored(DRIVE_WARNING_SETTING) === 'true';
}

export function acknowledgeWarning(): void {
  store({ [DRIVE_WARNING_SETTING]: 'true' });
}

function isRetentionCount(count: number): boolean {
  return Number.isInteger(count) && count >= MIN_RETENTION && count <= MAX_RETENTION;
}
