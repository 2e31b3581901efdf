import type { Request } from 'express';
import { type Fields, fieldsOf, textOrUndefined } from '../../rules/fields.ts';
import { INVALID_IDEMPOTENCY_KEY, isIdempotencyKey } from '../../rules/idempotency-keys.ts';
import { Refusal, type RefusalDiagnosis } from '../../rules/refusal.ts';
import type { RequestUser } from '../../shop/identity/request-user.ts';

declare module 'express-serve-static-core' {
  interface Request {
    /** Set by `requireAuth`. */
    user?: RequestUser;
    /** Set once the request's failure has been recorded, so that it is recorded only once. */
    diagnosticsCaptured?: boolean;
  }
}

/** A request whose body is unknown until a reader has checked it. */
export type ApiRequest = Request<Request['params'], unknown, unknown>;

export function userOf(req: ApiRequest): RequestUser {
  if (!req.user) throw new Refusal(401, 'Authentication required', { code: 'authentication_required' });
  return req.user;
}

export function userIdOf(req: ApiRequest): string {
  return userOf(req).userId;
}

/** The fields of the JSON body; none when it is not an object. */
export function bodyOf(req: ApiRequest): Fields {
  return fieldsOf(req.body);
}

/** A parameter that the route's path names. */
export function param(req: ApiRequest, name: string): string {
  const value = req.params[name];
  if (typeof value !== 'string') throw new Error(`The route has no parameter "${name}"`);
  return value;
}

/** The `:id` of the route's path. */
export function idOf(req: ApiRequest): string {
  return param(req, 'id');
}

/** A query parameter that was given exactly once. */
export function queryText(req: ApiRequest, name: string): string | undefined {
  return textOrUndefined(req.query[name]);
}

/** The `Idempotency-Key` header of a repeatable write, or null when there is none. */
export function idempotencyKeyOf(req: ApiRequest, diagnosis?: RefusalDiagnosis): string | null {
  const key = req.get('Idempotency-Key')?.trim();
  if (!key) return null;
  if (!isIdempotencyKey(key)) {
    throw new Refusal(400, INVALID_IDEMPOTENCY_KEY, {}, diagnosis);
  }
  return key;
}
