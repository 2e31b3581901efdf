import express, { type ErrorRequestHandler, type RequestHandler } from 'express';
import { fieldsOf } from '../../rules/fields.ts';

/** Large enough for the import of a whole database. */
export const API_JSON_BODY_LIMIT = '50mb';

export const BODY_TOO_LARGE = `Request body is too large. JSON imports are limited to ${API_JSON_BODY_LIMIT}; use Backup/Restore for full database migration.`;

/** Far beyond any real request, and far short of what overflows the stack when a body is hashed, stored or relayed. */
const MAX_BODY_DEPTH = 256;

/** Reads a JSON body. A request with any other body, or with none, gets the empty object. */
export function jsonBody(limit?: string): RequestHandler {
  const parse = express.json({ limit });
  return (req, res, next) =>
    parse(req, res, (error?: unknown) => {
      req.body ??= {};
      next(error ?? (isDeeperThan(MAX_BODY_DEPTH, req.body) ? tooDeep() : undefined));
    });
}

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}

/** Answered like any other body that cannot be parsed. */
function tooDeep(): Error {
  return Object.assign(new Error('The body is nested too deeply'), { type: 'entity.parse.failed', status: 400 });
}

/** How reading the body failed, such as "entity.parse.failed"; undefined for every other error. */
export function bodyErrorKind(error: unknown): string | undefined {
  const { type, status } = fieldsOf(error);
  return typeof type === 'string' && typeof status === 'number' ? type : undefined;
}

export function refuseOversizeBody(messageFor: (path: string) => string = () => BODY_TOO_LARGE): ErrorRequestHandler {
  return (error, req, res, next) => {
    if (bodyErrorKind(error) === 'entity.too.large') res.status(413).json({ error: messageFor(req.path) });
    else next(error);
  };
}
