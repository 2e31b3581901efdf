import { type NextFunction, type RequestHandler, type Response, Router } from 'express';
import { Answer } from './answer.ts';
import { type FailurePolicy, failureAnswer } from './failures.ts';
import type { ApiRequest } from './request.ts';
import { trackHttpRequestWork } from './request-tracking.ts';

const EXPRESS_METHODS = { GET: 'get', POST: 'post', PUT: 'put', PATCH: 'patch', DELETE: 'delete' } as const;

/** A step ahead of the handler: a limiter, a switch, a permission. It calls `next`, answers, or throws a refusal. */
export type Guard = RequestHandler & {
  /** The permissions of which the guard demands one; the route reference is made from these. */
  readonly permissions?: readonly string[];
};

/** Returns the JSON to answer with, or an `Answer`; returns nothing only when it has used the response itself. */
export type Handler = (req: ApiRequest, res: Response) => unknown;

export type Route = readonly [method: keyof typeof EXPRESS_METHODS, path: string, ...guards: Guard[], handler: Handler];

interface RouterOptions {
  /** Run ahead of every path under the mount, also the unknown ones. */
  readonly guards?: readonly Guard[];
  /** How the routes answer a failure, unless one says otherwise through `failing`. */
  readonly failures?: FailurePolicy;
}

export interface RouteTable {
  readonly routes: readonly Route[];
  readonly guards: readonly Guard[];
  readonly middleware: Router;
}

/** Makes a router of a table. Routes are tried in the table's order, so fixed paths go before `/:id`. */
export function router(routes: readonly Route[], { guards = [], failures = {} }: RouterOptions = {}): RouteTable {
  const middleware = Router();
  for (const guard of guards) middleware.use(guard);
  for (const route of routes) {
    middleware[EXPRESS_METHODS[route[0]]](route[1], ...guardsOf(route), serve(handlerOf(route)));
  }
  middleware.use((error: unknown, req: ApiRequest, res: Response, next: NextFunction) => {
    // A URIError is Express's own refusal of a path that cannot be decoded.
    if (res.headersSent || error instanceof URIError) next(error);
    else failureAnswer(req, error, failures).send(res);
  });
  return { routes, guards, middleware };
}

/** Marks a guard with the permissions of which it demands one. */
export function demanding(permissions: readonly string[], guard: RequestHandler): Guard {
  return Object.assign(guard, { permissions });
}

/** Gives one handler its own way of answering and recording a failure. */
export function failing(policy: FailurePolicy, handler: Handler): Handler {
  return (req, res) => {
    const answer = (error: unknown) => failureAnswer(req, error, policy);
    try {
      const result = handler(req, res);
      return result instanceof Promise ? result.catch(answer) : result;
    } catch (error) {
      return answer(error);
    }
  };
}

// The compiler cannot take apart a tuple whose rest lies in the middle.
export const guardsOf = (route: Route) => route.slice(2, -1) as Guard[];
const handlerOf = (route: Route) => route.at(-1) as Handler;

function serve(handler: Handler): RequestHandler {
  return (req, res) => {
    const result = handler(req, res);
    if (!(result instanceof Promise)) return send(res, result);
    const answered = result.then((value) => send(res, value));
    return trackHttpRequestWork(req, answered);
  };
}

function send(res: Response, result: unknown): void {
  if (result instanceof Answer) result.send(res);
  else if (result !== undefined) res.json(result);
}
