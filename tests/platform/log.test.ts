import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { emptyFolder } from '../support/process.ts';

it('writes nothing more to a Windows console, which could stop the register, and says where the log is', () => {
  const folder = emptyFolder();
  const program = `
    const { leaveWindowsConsole, log, startLogFile } = await import('./src/platform/log.ts');
    startLogFile(${JSON.stringify(folder)});
    leaveWindowsConsole();
    log.info('elsewhere');
    Object.defineProperty(process, 'platform', { value: 'win32' });
    process.stdout.isTTY = true;
    leaveWindowsConsole();
    log.info('from the register');
    console.warn('from a package');
    console.log('for the user');`;
  const node = ['--import', 'tsx', '--input-type=module', '--eval', program];
  const output = execFileSync(process.execPath, node, { encoding: 'utf8' }).trim().split('\n');

  const file = join(folder, 'main.log');
  expect(output).toEqual(['elsewhere', `[Log] From here on, the log is only in ${file}`, 'for the user']);
  expect(readFileSync(file, 'utf8')).toMatch(/elsewhere\n.*from the register\n.*from a package\n$/s);
});
