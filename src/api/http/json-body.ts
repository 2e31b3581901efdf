import express, { type ErrorRequestHandler, type Request, type RequestHandler } from 'express';
import iconv from 'iconv-lite';
import { fieldsOf } from '../../rules/fields.ts';
import { isNestedTooDeeply } from '../../rules/json-nesting.ts';
import { findRequestSession } from './require-auth.ts';

/** Large enough for the import of a whole database. */
const API_JSON_BODY_LIMIT = '50mb';
/** More than any route needs that is open without a session. */
const OPEN_BODY_BYTES = 100 * 1024;

export const BODY_TOO_LARGE = 'Request body is too large.';
const API_BODY_TOO_LARGE = `${BODY_TOO_LARGE} JSON imports are limited to ${API_JSON_BODY_LIMIT}; use Backup/Restore for full database migration.`;
const SESSION_ENDED = `${BODY_TOO_LARGE} Your session has ended; sign in again to send it.`;

/**
 * Reads a JSON body. A request with any other body, or with none, gets the empty object. Only a live session may send a
 * compressed one, which can be a thousand times larger than it arrives, and only a live session gets `sessionLimit`.
 */
export function jsonBody(limit: string | number, sessionLimit = limit): RequestHandler {
  const verify = (_req: unknown, _res: unknown, body: Buffer, charset: string) => refuseSlowBody(body, charset);
  const open = express.json({ limit, verify, inflate: false });
  const signedIn = express.json({ limit: sessionLimit, verify });
  return (req, res, next) => {
    const proceed = (error?: unknown) => {
      req.body ??= {};
      next(error);
    };
    if (mayNeedSession(req) && findRequestSession(req)) signedIn(req, res, proceed);
    // No open route needs the body of a GET. Parsed, it would be held while a page or an image is fetched.
    else if (isGet(req)) proceed();
    else open(req, res, proceed);
  };
}

/** Parsing blocks every till, so only a signed-in user gets the large limit that an import needs. */
export function apiJsonBody(): RequestHandler {
  return jsonBody(OPEN_BODY_BYTES, API_JSON_BODY_LIMIT);
}

/** The message for a body that is too large. A till whose session has ended got the small limit, and is told why. */
export function apiBodyTooLarge(req: Request): string {
  return req.headers.authorization && !findRequestSession(req) ? SESSION_ENDED : API_BODY_TOO_LARGE;
}

/** Saves ordinary requests a second session check. The size of a chunked or compressed body is not known in advance. */
function mayNeedSession(req: Request): boolean {
  const { headers } = req;
  return (
    'transfer-encoding' in headers ||
    'content-encoding' in headers ||
    Number(headers['content-length']) > (isGet(req) ? 0 : OPEN_BODY_BYTES)
  );
}

function isGet({ method }: Request): boolean {
  return method === 'GET' || method === 'HEAD';
}

/** Refuses what would take seconds to read, with the parser's own kinds of error. */
function refuseSlowBody(body: Buffer, charset: string): void {
  // The parser would also take UTF-7, which no JSON is written in, and whose decoder is very slow.
  if (!/^utf-(8|16|32)/.test(charset)) {
    const message = `unsupported charset "${charset.toUpperCase()}"`;
    throw Object.assign(new Error(message), { type: 'charset.unsupported', status: 415 });
  }
  if (isNestedTooDeeply(iconv.decode(body, charset))) {
    throw Object.assign(new Error('The body is nested too deeply'), { type: 'entity.parse.failed', status: 400 });
  }
}

/** How reading the body failed, such as "entity.parse.failed"; undefined for every other error. */
export function bodyErrorKind(error: unknown): string | undefined {
  const { type, status } = fieldsOf(error);
  return typeof type === 'string' && typeof status === 'number' ? type : undefined;
}

export function refuseOversizeBody(messageFor: (req: Request) => string): ErrorRequestHandler {
  return (error, req, res, next) => {
    if (isTooLarge(error, req)) res.status(413).json({ error: messageFor(req) });
    else next(error);
  };
}

/** The size of a compressed body is unknown, so a stranger's counts as too large. */
function isTooLarge(error: unknown, req: Request): boolean {
  const kind = bodyErrorKind(error);
  return kind === 'entity.too.large' || (kind === 'encoding.unsupported' && !findRequestSession(req));
}
