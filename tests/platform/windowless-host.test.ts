import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { writeFileAtomically } from '../../src/platform/atomic-file.ts';
import { createWindowlessHost } from '../../src/platform/windowless-host.ts';

vi.mock('node:fs', { spy: true });

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'mirel-test-'));
  vi.stubEnv('MIREL_E2E_USER_DATA_DIR', folder);
});

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

it('keeps a secret across a restart, under a key that only this user can read', () => {
  const sealed = createWindowlessHost().secureStorage.encryptString('crème brûlée');
  expect(sealed.includes('crème')).toBe(false);
  expect(createWindowlessHost().secureStorage.decryptString(sealed)).toBe('crème brûlée');
  expect(statSync(join(folder, 'secure-storage.key')).mode & 0o777).toBe(0o600);
});

it('refuses a secret that was altered or sealed by another installation', () => {
  const { secureStorage } = createWindowlessHost();
  const sealed = secureStorage.encryptString('secret');
  expect(() => secureStorage.decryptString(Buffer.concat([sealed, Buffer.of(0)]))).toThrow();

  vi.stubEnv('MIREL_E2E_USER_DATA_DIR', join(folder, 'other'));
  expect(() => createWindowlessHost().secureStorage.decryptString(sealed)).toThrow();
});

it('grants the lock of a data folder once', () => {
  expect(createWindowlessHost().acquireInstanceLock()).toBe(true);
  expect(createWindowlessHost().acquireInstanceLock()).toBe(false);
});

it('refuses a Node that only pretends to delete files on Windows', () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(() => createWindowlessHost()).not.toThrow();
  vi.mocked(rmSync).mockImplementationOnce(() => {});
  expect(() => createWindowlessHost()).toThrow(/^Node \S+ cannot delete files in .+ Install Node 24/);
  expect(readdirSync(folder)).toEqual([]);
});

it('replaces a file whole and leaves nothing behind when it cannot', () => {
  const file = join(folder, 'file');
  writeFileAtomically(file, 'a long old text');
  writeFileAtomically(file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');

  mkdirSync(join(folder, 'in-the-way'));
  expect(() => writeFileAtomically(join(folder, 'in-the-way'), 'x')).toThrow();
  expect(readdirSync(folder).sort()).toEqual(['file', 'in-the-way']);
});
