import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  deleteTokens,
  forgetTokenReadIssue,
  readTokenEnvelope,
  tokenReadIssue,
  writeTokens,
} from '../../src/links/drive/account/token-store.ts';
import { ensureInstallationMarker } from '../../src/links/drive/installation-marker.ts';
import { isReauthLatched, store } from '../../src/links/drive/settings.ts';
import { host } from '../../src/platform/host.ts';
import { openNewDatabase, useDataFolder } from '../support/data-folder.ts';

/** Told of each step on the file system before it is made. */
const disk = vi.hoisted(() => ({ beforeStep: undefined as (() => void) | undefined }));

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const watched =
    <Call extends unknown[]>(step: (...call: Call) => void) =>
    (...call: Call) => {
      disk.beforeStep?.();
      step(...call);
    };
  // A file exists, empty, before its content is written.
  const writeFileSync = (path: string, content: Buffer, options: { flag?: string } = {}) => {
    watched(fs.writeFileSync)(path, '', options);
    watched(fs.writeFileSync)(path, content);
  };
  const { renameSync, rmSync, fsyncSync } = fs;
  return {
    ...fs,
    writeFileSync,
    renameSync: watched(renameSync),
    rmSync: watched(rmSync),
    fsyncSync: watched(fsyncSync),
  };
});

useDataFolder();
beforeEach(() => {
  openNewDatabase();
  store({ google_drive_account_subject: 'olive' });
});

const tokenFiles = () =>
  readdirSync(host().dataDir).flatMap((name) => (name.includes('token') ? [join(host().dataDir, name)] : []));
const write = (refresh_token: string) =>
  writeTokens({ refresh_token, account_subject: 'olive', installation_id: ensureInstallationMarker() });

/** Writes "new" over the previous token, and gives whether that succeeded. */
function replace(previous: string | undefined, beforeStep: (step: number) => void): boolean {
  ensureInstallationMarker();
  for (const path of tokenFiles()) rmSync(path);
  write(previous ?? 'none');
  if (!previous) deleteTokens();
  store({ google_drive_last_error_code: '' });
  let step = 0;
  disk.beforeStep = () => beforeStep(step++);
  try {
    write('new');
    return true;
  } catch {
    return false;
  } finally {
    disk.beforeStep = undefined;
  }
}

function afterRestart() {
  forgetTokenReadIssue();
  const token = readTokenEnvelope()?.refresh_token;
  expect(tokenReadIssue()).toBeUndefined();
  return token;
}

it.each(['old', undefined])('has the token %s or the new one after a kill at any step', (previous) => {
  const moments: [string, Buffer][][] = [];
  replace(previous, () => moments.push(tokenFiles().map((path) => [path, readFileSync(path)])));
  const found = moments.map((files) => {
    for (const path of tokenFiles()) rmSync(path);
    for (const [path, content] of files) writeFileSync(path, content);
    return afterRestart();
  });
  expect([...new Set(found)]).toEqual([previous, 'new']);
});

it.each([
  ['once', (step: number, at: number) => step === at],
  ['for good', (step: number, at: number) => step >= at],
])('keeps a usable token when the disk fails %s at any step', (_how, fails) => {
  const outcomes = new Set<string>();
  for (let at = 0, written = false; !written; at += 1) {
    written = replace('old', (step) => {
      if (fails(step, at)) throw new Error('EIO');
    });
    outcomes.add(`${written ? 'written' : 'failed'}: ${afterRestart()}${isReauthLatched() ? ', sign in again' : ''}`);
  }
  // Only when the very last flush fails can nobody say which token a power cut would leave.
  expect([...outcomes]).toEqual(['failed: old', 'failed: new, sign in again', 'written: new']);
});

it('does not bring a deleted token back from the evidence of an unfinished write', () => {
  write('old');
  const file = join(host().dataDir, 'google-drive-token.enc');
  writeFileSync(`${file}.restore-0a1b2c3d`, readFileSync(file));
  deleteTokens();
  expect([afterRestart(), tokenFiles()]).toEqual([undefined, []]);
});
