/*
 * Checks when writeText refuses to go on, by faking the free disk space while the text itself goes
 * to a real temporary folder.
 */
import { mkdtempSync, rmSync, type StatsFs, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { writeText } from '../../src/reads/text-file.ts';

vi.mock('node:fs', { spy: true });

it('gives up a large file, but not a small one, before the disk is full', () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirel-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const write = (kilobytes: number, freeMegabytes: number) => () => {
    // 256 blocks of 4096 bytes make one megabyte, so 99 and 101 lie on either side of the limit
    // for the 5000 kilobyte file.
    vi.mocked(statfsSync).mockReturnValue({ bsize: 4096, bavail: freeMegabytes * 256 } as StatsFs);
    writeFileSync(join(folder, 'export'), '');
    writeText(join(folder, 'export'), Array(kilobytes).fill('x'.repeat(1024)));
  };
  expect(write(5000, 101)).not.toThrow();
  expect(write(5000, 99)).toThrow('The disk is nearly full');
  expect(write(1000, 10)).not.toThrow();
});
