/** The trading day again, on the SQLite package of the desktop build. That package needs Node 22 or later. */
import { execFileSync } from 'node:child_process';
import { beforeAll, expect } from 'vitest';
import { builtRuntime } from '../support/process.ts';
import './trading-day.test.ts';

beforeAll(() => {
  const node = process.env.CURRENT_NODE || process.execPath;
  const version = Number.parseInt(execFileSync(node, ['-p', 'process.versions.node'], { encoding: 'utf8' }), 10);
  expect(version, 'Run this on Node 22 or later, or name such a Node in CURRENT_NODE').toBeGreaterThanOrEqual(22);
  Object.assign(builtRuntime, { node, sqlite: 'better-sqlite3-desktop' });
});
