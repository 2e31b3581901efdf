import { existsSync } from 'node:fs';
import { join } from 'node:path';
import express, { type Express, type RequestHandler } from 'express';
import { resolveContainedPath } from '../../platform/contained-path.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { packageRoot } from '../../platform/package-root.ts';
import { staticRouteRateLimit } from '../http/rate-limits.ts';

const DATA_FILE_MARKER = '__next.';

/** Every file below it has a hash of its content in its path, and so never changes. No other name is proof of that. */
const BUILT_FILES = '/_next/static/';
const KEEP = 'public, max-age=31536000, immutable';
const NEVER_KEEP = 'no-store';

/** For whoever has no front end, and may not know that there is one. */
const HOW_TO_GET_PAGES =
  'The pages of the till, the kitchen and the waiters are a separate product, the front end. To have them here, build ' +
  'it, put it where "The screens" in docs/configuration.md says, and restart the application.';

/** How one listener presents the front end's static export, which all three share. */
export interface Site {
  readonly tag: string;
  /** The log line that names the folder. */
  readonly servingLine: string;
  /** The heading of the page that is shown when the export is missing. */
  readonly missingHeading: string;
  /** The route to which `/` leads and whose page answers every unknown path. Without one, the export's root page. */
  readonly home?: string;
  /** Which paths are answered with a page at all; every one unless given. */
  readonly answers?: (path: string) => boolean;
  /** Which paths may name a page of their own; every one unless given. */
  readonly routePattern?: RegExp;
}

export function servePages(app: Express, site: Site): void {
  // No route has taken the request, so it needs no database. Its answer may never end, if its client hangs up.
  app.use((req, _res, next) => {
    req.leaveDatabaseAdmission?.();
    next();
  });
  const folder = getFrontendDir();
  if (!folder) {
    log.warn(`${site.tag} Static build not found. ${HOW_TO_GET_PAGES}`);
    app.get('/', (_req, res) => res.send(missingBuildPage(site.missingHeading)));
    return;
  }

  log.info(`${site.tag} ${site.servingLine} ${folder}`);
  if (process.platform === 'win32') app.use(staticRouteRateLimit(), findNestedDataFiles(folder));
  app.use(ignoreKeptCopies);
  app.use(
    express.static(folder, {
      dotfiles: 'allow',
      index: false,
      redirect: false,
      setHeaders: (res) => res.set('Cache-Control', res.req.path.startsWith(BUILT_FILES) ? KEEP : NEVER_KEEP),
    }),
  );
  if (site.home) app.get('/', (_req, res) => res.redirect(`/${site.home}`));
  app.get(
    /.*/,
    (req, _res, next) => ((site.answers?.(req.path) ?? true) ? next() : next('route')),
    staticRouteRateLimit(),
    (req, res) =>
      res.set('Cache-Control', NEVER_KEEP).sendFile(resolveStaticPage(folder, req.path, site), { dotfiles: 'allow' }),
  );
}

/**
 * No copy in a browser is ever confirmed by its date and size. An older front end that is put back has older dates, and
 * some packagers give every file the same one: the browser would keep a page whose scripts are gone.
 */
const ignoreKeptCopies: RequestHandler = ({ headers }, _res, next) => {
  delete headers['if-none-match'];
  delete headers['if-modified-since'];
  next();
};

/** The export of a development checkout, else the one that was shipped. */
function getFrontendDir(): string | undefined {
  const candidates = [join(packageRoot(), 'frontend', 'out'), join(host().resourcesDir, 'frontend-out')];
  return candidates.find((folder) => existsSync(join(folder, 'index.html')));
}

/** Every route of the export has its own page. Any other path gets the home page, and never leaves the folder. */
function resolveStaticPage(folder: string, path: string, { home = '', routePattern }: Site): string {
  const page = (routePattern?.test(path) ?? true) ? existingPath(folder, path, 'index.html') : null;
  return page ?? join(folder, home, 'index.html');
}

/** Pages ask for data files by dotted names, but an export made on Windows stores them in nested folders. */
function findNestedDataFiles(folder: string): RequestHandler {
  return (req, _res, next) => {
    const nested = rewriteNextExportPath(req.path);
    if (nested !== req.path && existingPath(folder, nested)) req.url = nested;
    next();
  };
}

function rewriteNextExportPath(path: string): string {
  const marker = path.indexOf(DATA_FILE_MARKER);
  const nameStart = marker + DATA_FILE_MARKER.length;
  const extensionStart = path.lastIndexOf('.');
  if (marker < 0 || extensionStart < nameStart) return path;
  const name = path.slice(nameStart, extensionStart).replaceAll('.', '/');
  return path.slice(0, nameStart) + name + path.slice(extensionStart);
}

function existingPath(folder: string, ...segments: string[]): string | null {
  const path = resolveContainedPath(folder, ...segments);
  return path && existsSync(path) ? path : null;
}

function missingBuildPage(heading: string): string {
  return `<!doctype html>
<html lang="en">
  <head><meta charset="utf-8"><title>${heading}</title></head>
  <body style="font-family: sans-serif; padding: 2rem">
    <h1>${heading}</h1>
    <p>The register is running. ${HOW_TO_GET_PAGES}</p>
  </body>
</html>
`;
}
