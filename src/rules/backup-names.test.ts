/*
 * Checks which version stamps are read and which backup names count as safety copies.
 */
import { expect, it } from 'vitest';
import { isRestoreSafetyCopyName, parseCanonicalSchemaVersion } from './backup-names.ts';

it('reads a version stamp in its one spelling only', () => {
  expect(['145', '0'].map(parseCanonicalSchemaVersion)).toEqual([145, 0]);
  // The last stamp has valid digits but exceeds the safe integers; the number 145 fails for not
  // being text.
  for (const stamp of ['0145', '1e3', '-1', '', ' 1', 145, String(2 ** 53)])
    expect(parseCanonicalSchemaVersion(stamp)).toBeNull();
});

it('does not take a pre-migration backup for a safety copy, which would be pruned', () => {
  expect(isRestoreSafetyCopyName('mirel-backup-2026-03-10T12-00-00-000Z-pre-restore-v145.db')).toBe(true);
  expect(isRestoreSafetyCopyName('mirel-backup-2026-03-10T12-00-00-000Z-pre-v0-to-v145.db')).toBe(false);
});
