import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { log } from '../../platform/log.ts';
import { errorMessage, unlessUnreadable } from '../../rules/errors.ts';

const STALE_RENDER_CACHE_DIRS = ['Code Cache', 'GPUCache', 'DawnGraphiteCache', 'DawnWebGPUCache', 'Shader Cache'];

/** The compiled code and shaders of another engine version can crash the page at every start. Never throws. */
export function clearStaleRenderCachesOnVersionChange(dataDir: string, version: string): void {
  const marker = join(dataDir, '.runtime-version');
  const previous = readMarker(marker);
  if (previous !== version) {
    const removed = STALE_RENDER_CACHE_DIRS.map((name) => removeCache(dataDir, name));
    // The old marker stays, so that the next window tries again.
    if (removed.includes(false)) return;
    log.debug(`[Mirel] Cleared the render caches: runtime ${previous || '(none)'} -> ${version}`);
  }
  try {
    mkdirSync(dataDir, { recursive: true });
    writeFileSync(marker, version);
  } catch (error) {
    log.warn('[Mirel] Failed to write the runtime version marker:', errorMessage(error));
  }
}

function readMarker(path: string): string | undefined {
  return unlessUnreadable(() => readFileSync(path, 'utf8').trim());
}

function removeCache(dataDir: string, name: string): boolean {
  try {
    rmSync(join(dataDir, name), { recursive: true, force: true });
    return true;
  } catch (error) {
    log.warn(`[Mirel] Failed to clear stale cache dir "${name}":`, errorMessage(error));
    return false;
  }
}
