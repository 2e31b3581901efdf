/*
 * Checks where log lines go once the program leaves a Windows console, and what happens when the
 * log file cannot be rotated. Each test runs a short program in a child process, so the faked
 * platform and console do not touch the test runner, and then compares its output with `main.log`.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { emptyFolder } from '../support/process.ts';

/**
 * The child's output is a pipe, so both the platform and the terminal have to be faked.
 */
const SHOW_A_CONSOLE = `
  Object.defineProperty(process, 'platform', { value: 'win32' });
  process.stdout.isTTY = true;`;

/** Runs the program with a log file in the folder, and gives the lines of its output. */
function run(folder: string, program: string): string[] {
  const start = `
    const { leaveWindowsConsole, log, startLogFile } = await import('./src/platform/log.ts');
    startLogFile(${JSON.stringify(folder)});`;
  // Code given by `--eval` resolves './src' from the working directory, so the tests must run from
  // the project root.
  const node = ['--import', 'tsx', '--input-type=module', '--eval', start + program];
  return execFileSync(process.execPath, node, { encoding: 'utf8', timeout: 25_000 }).trim().split('\n');
}

it('writes nothing more to a Windows console, which could stop the register, and says where the log is', () => {
  const folder = emptyFolder();
  // The first call comes before the console is faked and changes nothing, so 'elsewhere' is still
  // printed.
  const output = run(
    folder,
    `leaveWindowsConsole();
    log.info('elsewhere');
    ${SHOW_A_CONSOLE}
    leaveWindowsConsole();
    log.info('from the register');
    console.warn('from a package');
    console.log('for the user');`,
  );
  const file = join(folder, 'main.log');
  expect(output).toEqual(['elsewhere', `[Log] From here on, the log is only in ${file}`, 'for the user']);
  expect(readFileSync(file, 'utf8')).toMatch(/elsewhere\n.*from the register\n.*from a package\n$/s);
});

it('goes on in a full log file that Windows does not let it rename, because another program reads it', () => {
  const folder = emptyFolder();
  // A folder with the name of the old log makes the rename fail on any system, in place of a lock
  // held by another program.
  mkdirSync(join(folder, 'main.old.log'));
  const fill = "log.info('x'.repeat(1024 * 1024)); log.info('the next line');";
  // The one line of output is the notice of where the log is.
  expect(run(folder, `${SHOW_A_CONSOLE} leaveWindowsConsole(); ${fill}`)).toHaveLength(1);
  expect(readFileSync(join(folder, 'main.log'), 'utf8')).toMatch(/the next line\n$/);
});
