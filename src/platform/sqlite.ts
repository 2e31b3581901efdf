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

/** Version 13 comes compiled, but crashes without Node-API 10. Node 20 and the first releases of 22 get version 12. */
function load(): Driver {
  const old = Number(process.versions.napi) < 10;
  try {
    const Driver: Driver = old ? require('better-sqlite3-node20') : require('better-sqlite3');
    // The package loads its compiled part with the first connection.
    new Driver(':memory:').close();
    return Driver;
  } catch (cause) {
    // What follows lists the places that were searched.
    const [reason = ''] = errorMessage(cause).split(/\.\s|\nRequire stack/, 1);
    const advice = old
      ? `Node ${process.versions.node} needs one that "npm ci" downloads or compiles. Use Node 24, or run "npm ci" again with Python, make and a C++ compiler installed.`
      : 'Run "npm ci" again on this computer, and start again.';
    const blocked =
      process.platform === 'win32' ? ' If Smart App Control has blocked it, switch that off in Windows Security.' : '';
    throw new StartupError(`Cannot load the SQLite driver (${reason.replaceAll('\n', ' ')}). ${advice}${blocked}`, {
      cause,
    });
  }
}
