import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { buildServer, emptyFolder, launchNode } from '../support/process.ts';

it('builds bridge scripts that load only Electron, and a server that serves without it', async () => {
  const server = buildServer();
  for (const script of ['preload.cjs', 'raster-preload.cjs']) {
    const loaded = readFileSync(join(dirname(server), script), 'utf8').match(/\b(require|import)\(.*?\)/g);
    expect(loaded).toEqual(['require("electron")']);
  }

  const { main } = await launchNode([server], emptyFolder()).ready();
  expect((await main.get('/api/health')).status).toBe(200);
}, 90_000);
