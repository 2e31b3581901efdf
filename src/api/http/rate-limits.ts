import type { Response } from 'express';
import { ipKeyGenerator, type RateLimitInfo } from 'express-rate-limit';
import { sha256Hex } from '../../platform/digest.ts';
import { envInteger } from '../../platform/environment.ts';
import { isAllowedPrivateIp } from '../../platform/ip-addresses.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { Refusal } from '../../rules/refusal.ts';
import { bearerToken, verifySessionToken } from '../../shop/identity/session-tokens.ts';
import { clientAddress } from './client-address.ts';
import type { ApiRequest } from './request.ts';
import { requestLimit } from './request-limit.ts';
import type { Guard } from './router.ts';

declare module 'express-serve-static-core' {
  interface Request {
    /** The request's count in the last rate limit that counted it. */
    rateLimit?: RateLimitInfo;
  }
}

const DEFAULT_WINDOW_MS = MINUTE_MS;
const DEFAULT_MAX = 100;
const API_RATE_WINDOW_MS = MINUTE_MS;
const API_RATE_LIMIT_PER_ADDRESS = 3000;
const API_RATE_LIMIT_PER_CLIENT = 600;

const AUTH_LIMIT = {
  windowMs: 15 * MINUTE_MS,
  message: { error: 'Too many authentication attempts. Please try again later.' },
};

const configuredAuthMax = () => envInteger('MIREL_AUTH_RATE_LIMIT_MAX', 10, Number.NEGATIVE_INFINITY);

interface RateLimitOptions {
  readonly windowMs?: number;
  readonly max?: number;
  readonly message?: string;
  readonly bypassPrivateIp?: boolean;
  /** A request with a 2xx answer is not counted. */
  readonly skipSuccessfulRequests?: boolean;
}

/** The budget of a whole listener or a public route. It refuses in JSON, and names the window's end as an instant. */
export function rateLimit(options: RateLimitOptions = {}): Guard {
  const { message = 'Too many requests, please try again later.', bypassPrivateIp = true } = options;
  const count = requestLimit({
    windowMs: options.windowMs ?? DEFAULT_WINDOW_MS,
    limit: options.max ?? DEFAULT_MAX,
    standardHeaders: false,
    keyGenerator: clientAddress,
    skipSuccessfulRequests: options.skipSuccessfulRequests ?? false,
    requestWasSuccessful: (_req, res) => res.statusCode >= 200 && res.statusCode < 300,
    handler: (req, res) => withBudgetHeaders(req, res).status(429).json({ error: message }),
  });
  const guard: Guard = (req, res, next) =>
    count(req, res, (error?: unknown) => {
      withBudgetHeaders(req, res);
      next(error);
    });
  return bypassPrivateIp ? exceptLocalNetwork(guard) : guard;
}

function withBudgetHeaders({ rateLimit: budget }: ApiRequest, res: Response): Response {
  if (!budget) return res;
  return res.set({
    'RateLimit-Limit': budget.limit,
    'RateLimit-Remaining': budget.remaining,
    'RateLimit-Reset': budget.resetTime?.toISOString(),
  });
}

const sharedLoginLimit = requestLimit({ ...AUTH_LIMIT, limit: configuredAuthMax, skipSuccessfulRequests: true });

/**
 * Limits failed sign-ins. Without `max`, all three listeners share one budget. A request is counted on arrival and
 * taken off the count on success, which also limits how many can wait for the password comparison.
 */
export function loginAuthRateLimit(max?: number): Guard {
  return max === undefined
    ? sharedLoginLimit
    : requestLimit({ ...AUTH_LIMIT, limit: max, skipSuccessfulRequests: true });
}

/** Terminals and kitchen screens are told of a locked address without the till's `lockout_minutes`. */
export function lockoutMessageOnly(error: unknown): Refusal | undefined {
  return error instanceof Refusal && error.status === 429 ? new Refusal(429, error.message) : undefined;
}

/** A budget of its own for a sensitive route. Every request counts, from the shop's network too. */
export function authRateLimit(max?: number): Guard {
  return requestLimit({ ...AUTH_LIMIT, limit: max ?? configuredAuthMax });
}

export function staticRouteRateLimit(): Guard {
  return exceptLocalNetwork(requestLimit({ limit: 600 }));
}

/** A high limit for each outside address, and a lower one for each device behind that address. */
export function apiRouteRateLimits(): Guard[] {
  return [
    requestLimit({
      windowMs: API_RATE_WINDOW_MS,
      limit: envInteger('MIREL_API_RATE_LIMIT_PER_ADDRESS', API_RATE_LIMIT_PER_ADDRESS),
      standardHeaders: false,
    }),
    requestLimit({
      windowMs: API_RATE_WINDOW_MS,
      limit: envInteger('MIREL_API_RATE_LIMIT_PER_CLIENT', API_RATE_LIMIT_PER_CLIENT),
      keyGenerator: apiRateLimitClientKey,
    }),
  ].map(exceptLocalNetwork);
}

/**
 * For a route that the Server App forwards to. All such calls come from this computer, so a budget of its address would
 * be shared by every waiter and by the till that runs here.
 */
export function requestLimitPerDevice(limit: number): Guard {
  return requestLimit({ limit, keyGenerator: apiRateLimitClientKey });
}

/** Only a token that we signed counts as a device. Otherwise anyone could get new budgets with invented tokens. */
function apiRateLimitClientKey(req: ApiRequest): string {
  const address = ipKeyGenerator(req.ip ?? '');
  const token = bearerToken(req.headers.authorization);
  return token && verifySessionToken(token) ? `${address}|${sha256Hex(token).slice(0, 32)}` : address;
}

/** The shop's own tills and kitchen screens are never throttled by volume. */
function exceptLocalNetwork(limit: Guard): Guard {
  return (req, res, next) => (isAllowedPrivateIp(clientAddress(req)) ? next() : limit(req, res, next));
}
