import { isAbsolute, join, relative, resolve } from 'node:path';

/** The absolute path of the segments below the root, or null when they lead out of it. */
export function resolveContainedPath(root: string, ...segments: string[]): string | null {
  const folder = resolve(root);
  const path = resolve(join(folder, ...segments));
  const inside = relative(folder, path);
  return inside.startsWith('..') || isAbsolute(inside) ? null : path;
}
