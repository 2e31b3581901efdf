import { trimmedText } from '../fields.ts';

const PROJECT_MARKERS = ['frontend/src/', 'frontend/', 'dist/main/', 'dist/', 'main/', 'shared/', 'tests/'];
const APPLICATION_ARCHIVE = 'app.asar/';

const FOREIGN_SCRIPT = /^node:|^native$|<anonymous>|node_modules|electron[/\\]js2c/;
const SERVED_SCRIPT = /^https?:\/\/[^/]+\/(_next\/.*)$/;
const BUNDLED_SOURCE = /^(?:(?:rsc|about):\/\/React\/[^/]+\/)?webpack-internal:\/\/\/(?:\([\w-]+\)\/)?\.\/(.*)$/;
const ABSOLUTE_URL = /^[a-z][a-z0-9+.-]*:\/\/[^/]*(\/.*)?$/i;
const IDENTIFYING_SEGMENT = /\d{3}|^[0-9a-f-]{16,}$|@/i;

const withoutQuery = (path: string) => path.replace(/[?#].*/s, '');
const withSlashes = (path: string) => path.replaceAll('\\', '/');

/** A page's path without host, query and anything that looks like an id. */
export function scrubPathname(value: unknown): string | undefined {
  const text = trimmedText(value);
  const url = ABSOLUTE_URL.exec(text);
  const path = withoutQuery(url ? (url[1] ?? '/') : text);
  const scrubbed = path
    .split('/')
    .map((segment) => (IDENTIFYING_SEGMENT.test(segment) ? ':id' : segment))
    .join('/');
  return /^\/[\w/().:~-]{0,199}$/.test(scrubbed) ? scrubbed : undefined;
}

/** A script's place within the project. What lies above it, such as the user's home folder, never shows. */
export function projectRelativeFile(raw: unknown): string | undefined {
  const file = trimmedText(raw);
  if (FOREIGN_SCRIPT.test(file)) return undefined;
  const path = withoutQuery(SERVED_SCRIPT.exec(file)?.[1] ?? bundledSource(file) ?? fromProjectMarker(file));
  return /^(?!\/)[\w@./()[\]+~-]+$/.test(path) && !path.includes('..') ? path : undefined;
}

/** Undefined for another kind of address; empty for a source that is not the screens' own. */
function bundledSource(file: string): string | undefined {
  const source = BUNDLED_SOURCE.exec(file)?.[1];
  if (source === undefined) return undefined;
  const path = withSlashes(source);
  if (path.startsWith('src/')) return `frontend/${path}`;
  return path.startsWith('frontend/') ? path : '';
}

function fromProjectMarker(file: string): string {
  const full = withSlashes(file.replace(/^file:\/\//, ''));
  const path = full.split(APPLICATION_ARCHIVE).at(-1) ?? full;
  const slash = Math.max(...PROJECT_MARKERS.map((marker) => path.lastIndexOf(`/${marker}`)));
  if (slash >= 0) return path.slice(slash + 1);
  return PROJECT_MARKERS.some((marker) => path.startsWith(marker)) ? path : '';
}
