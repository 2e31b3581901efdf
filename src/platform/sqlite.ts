import { createRequire } from 'node:module';
import type BetterSqlite3 from 'better-sqlite3';
import { errorMessage } from '../rules/errors.ts';
import { StartupError } from './startup-error.ts';

type Driver = typeof BetterSqlite3;

const require = createRequire(import.meta.url);

let driver: Driver | undefined;

/** Opens every connection, because the driver's package depends on the Node that runs this. */
export function openSqlite(file: string | Buffer, options?: BetterSqlite3.Options): BetterSqlite3.Database {
  return new (loadSqlite())(file, options);
}

/** Throws a `StartupError` when the driver cannot be loaded. */
export function loadSqlite(): Driver {
  driver ??= load();
  return driver;
}

/** Version 13 comes compiled for every system, but crashes on Node 20, which gets version 12. */
function load(): Driver {
  const old = Number.parseInt(process.versions.node, 10) < 22;
  try {
    const Driver: Driver = old ? require('better-sqlite3-node20') : require('better-sqlite3');
    // The package loads its compiled part with the first connection.
    new Driver(':memory:').close();
    return Driver;
  } catch (cause) {
    const [reason] = errorMessage(cause).split('\n', 1);
    const advice = old
      ? 'Node 20 needs one that "npm ci" downloads or compiles. Use Node 22 or later, or run "npm ci" again with Python, make and a C++ compiler installed.'
      : 'Run "npm ci" again on this computer, and start again.';
    throw new StartupError(`Cannot load the SQLite driver (${reason}). ${advice}`, { cause });
  }
}
