import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ReplacementBoundary } from '../../src/backup/boundary/boundary.ts';
import type { DriveLink, DriveTokenState } from '../../src/backup/boundary/drive-link.ts';
import { readRestoreIntent } from '../../src/backup/boundary/intent.ts';
import { beginRestoreJournal } from '../../src/backup/live-file.ts';
import { closeDatabase } from '../../src/db/connection.ts';
import { commitDatabaseReplacementJournal, getDatabaseReplacementJournal } from '../../src/db/replacement/journal.ts';
import {
  clearGoogleDriveRestoreBinding,
  getSettingValue,
  upsertSettings,
} from '../../src/db/settings/settings-store.ts';
import { leftovers } from '../support/backup.ts';
import { openNewDatabase, useDataFolder } from '../support/data-folder.ts';

useDataFolder();

let token: DriveTokenState;
let boundary: ReplacementBoundary;

const drive = {
  isBusy: vi.fn(() => false),
  isStopping: () => false,
  stopWork: vi.fn(async () => {}),
  readTokenState: () => token,
  removeStagingFiles() {},
  deleteTokens: vi.fn(() => {
    token = { kind: 'absent' };
  }),
  removeRestoreResult() {},
  armScheduling: vi.fn(),
  start: vi.fn(),
} satisfies DriveLink;

const afterRestart = () => new ReplacementBoundary(() => drive);
const state = () => ({ token: token.kind, open: boundary.restoreInvalidationActive(), leftovers: leftovers() });
const SIGNED_IN = { token: 'stored', open: false, leftovers: [] };
const SIGNED_OUT = { ...SIGNED_IN, token: 'absent' };

beforeEach(() => {
  vi.useRealTimers();
  vi.useFakeTimers();
  openNewDatabase();
  upsertSettings({ google_drive_account_subject: 'olive', google_drive_frequency: 'weekly' });
  token = { kind: 'stored', boundSubject: 'olive' };
  boundary = afterRestart();
});
afterEach(() => void vi.clearAllMocks());

it('stops Drive, admits one replacement at a time, and keeps the sign-in when nothing was committed', async () => {
  await boundary.prepareForDatabaseRestore();
  expect(drive.stopWork).toHaveBeenCalledOnce();
  await expect(boundary.prepareForDatabaseRestore({ discardUnresolvedBoundary: true })).rejects.toThrow('conflict');
  await expect(boundary.beginDatabaseRestoreInvalidation('job')).rejects.toThrow('conflict');
  beginRestoreJournal();
  boundary.releaseDatabaseRestore();
  expect(state()).toEqual(SIGNED_IN);
  expect(drive.armScheduling).toHaveBeenCalledOnce();
});

it.each([
  ['a committed journal', () => commitDatabaseReplacementJournal(beginRestoreJournal())],
  ['an import', () => clearGoogleDriveRestoreBinding()],
])('drops the sign-in after %s, also when the process died first', async (_name, replace) => {
  for (const dies of [false, true]) {
    upsertSettings({ google_drive_account_subject: 'olive' });
    token = { kind: 'stored', boundSubject: 'olive' };
    await boundary.prepareForDatabaseRestore();
    replace();
    if (dies) {
      boundary = afterRestart();
      boundary.recoverDatabaseRestoreInvalidation();
    } else {
      expect(boundary.completeDatabaseRestore()).toEqual({ committed: true, cleanupPending: false });
    }
    expect(state()).toEqual(SIGNED_OUT);
    expect([getSettingValue('google_drive_account_subject'), getSettingValue('google_drive_frequency')]).toEqual([
      null,
      'weekly',
    ]);
  }
});

it('keeps a restore from Drive to itself, and the sign-in when it died before replacing anything', async () => {
  await boundary.beginDatabaseRestoreInvalidation('job-1');
  expect(readRestoreIntent()).toEqual({ job_id: 'job-1', database_account_subject: 'olive' });
  drive.isBusy.mockReturnValueOnce(true);
  await expect(boundary.prepareForDatabaseRestore({ discardUnresolvedBoundary: true })).rejects.toThrow('conflict');
  boundary = afterRestart();
  boundary.recoverDatabaseRestoreInvalidation();
  expect(state()).toEqual(SIGNED_IN);
});

it('reports a clean-up that failed, and finishes it by a retry', async () => {
  const fail = () => {
    throw new Error('EIO');
  };
  drive.deleteTokens.mockImplementationOnce(fail).mockImplementationOnce(fail).mockImplementationOnce(fail);
  await boundary.prepareForDatabaseRestore();
  commitDatabaseReplacementJournal(beginRestoreJournal());
  expect(boundary.completeDatabaseRestore().cleanupPending).toBe(true);
  boundary.releaseDatabaseRestore();
  vi.advanceTimersByTime(5999);
  expect(boundary.restoreInvalidationCleanupPending).toBe(true);
  vi.advanceTimersByTime(1);
  expect(state()).toEqual(SIGNED_OUT);
  expect(drive.start).toHaveBeenCalledOnce();
});

it('gives up an outcome that nobody can tell only for a wipe', async () => {
  clearGoogleDriveRestoreBinding();
  await boundary.prepareForDatabaseRestore();
  boundary.releaseDatabaseRestore();
  vi.advanceTimersByTime(36_000);
  expect(vi.getTimerCount()).toBe(0);
  await expect(boundary.prepareForDatabaseRestore()).rejects.toThrow('conflict');
  expect(state()).toMatchObject({ token: 'stored', open: true });

  await boundary.prepareForDatabaseRestore({ discardUnresolvedBoundary: true });
  boundary.releaseDatabaseRestore();
  expect(state()).toEqual(SIGNED_OUT);
});

it('never lets go of the snapshot of a database that could not be put back', async () => {
  token = { kind: 'absent' };
  await boundary.prepareForDatabaseRestore();
  const journal = beginRestoreJournal();
  closeDatabase();
  boundary.releaseDatabaseRestore();
  vi.advanceTimersByTime(36_000);
  await expect(boundary.prepareForDatabaseRestore({ discardUnresolvedBoundary: true })).rejects.toThrow('conflict');
  expect(() => boundary.finalizeJournalBeforeReconnect()).toThrow(
    'Prepared database replacement recovery remains pending',
  );
  expect(getDatabaseReplacementJournal()).toEqual(journal);
  expect(leftovers()).toHaveLength(3);
});
