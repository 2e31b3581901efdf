/*
 * Turns the process arguments into an optional backup path. Help (code 0) and mistakes (code 2)
 * end the process here, so the caller gets back only options it can use.
 */
import { parseArgs } from 'node:util';
import { errorMessage } from '../rules/errors.ts';

const USAGE = `Usage: node dist/server.js [--restore <file>]

Without arguments, runs the register until it is stopped.

  --restore <file>  restore this backup and exit; the Master PIN is read from standard input
  -h, --help        show this text`;

const OPTIONS = { restore: { type: 'string' }, help: { type: 'boolean', short: 'h' } } as const;

/** Ends the process when it was asked for help or for something unknown, so call it before anything is touched. */
export function readCommandLine(): { restoreFile?: string } {
  const { restore, help } = parseOptions();
  if (help) {
    console.log(USAGE);
    process.exit(0);
  }
  // `--restore=` parses without an error and gives an empty string. An absent option stays
  // undefined and passes.
  if (restore === '') exitWithUsage('Name the backup to restore: --restore <file>');
  return { restoreFile: restore };
}

function parseOptions() {
  try {
    // Parsing is strict by default, so an unknown option or a missing value throws.
    return parseArgs({ options: OPTIONS }).values;
  } catch (error) {
    return exitWithUsage(errorMessage(error));
  }
}

function exitWithUsage(problem: string): never {
  console.error(`${problem}\n\n${USAGE}`);
  process.exit(2);
}
