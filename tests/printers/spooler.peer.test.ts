import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { WINSPOOL_HELPER_SCRIPT } from '../../src/printers/windows/winspool-raw.ts';

it("compiles the spooler's C# as Windows PowerShell would: version 5, and no warning", () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirel-spooler-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const source = /Add-Type -TypeDefinition @'\n(.*)\n'@/s.exec(WINSPOOL_HELPER_SCRIPT)?.[1] ?? '';
  expect(source).toContain('class MirelRawPrinter');
  writeFileSync(join(folder, 'Spooler.cs'), source);

  const options = ['-langversion:5', '-warnaserror', '-target:library'];
  const { error, status, stderr } = spawnSync('mcs', [...options, 'Spooler.cs'], { cwd: folder, encoding: 'utf8' });
  expect({ error, status, stderr }).toEqual({ error: undefined, status: 0, stderr: '' });
});
