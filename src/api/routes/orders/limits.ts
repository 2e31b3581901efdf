/** The budgets of the order routes. Routes that share a guard share its counter. */
import { envInteger } from '../../../platform/environment.ts';
import { isAllowedPrivateIp } from '../../../platform/ip-addresses.ts';
import { clientAddress, isForwardedRequest } from '../../http/client-address.ts';
import { requestLimitPerDevice } from '../../http/rate-limits.ts';
import type { ApiRequest } from '../../http/request.ts';
import { requestLimit } from '../../http/request-limit.ts';

const ORDER_WRITE_RATE_LIMIT_ERROR = { error: 'Too many requests, please try again later.' };

const WRITE_LIMIT = {
  limit: resolveOrderWriteRateLimitMax,
  skip: shouldSkipOrderWriteRateLimit,
  message: ORDER_WRITE_RATE_LIMIT_ERROR,
};

export const orderReadRateLimit = requestLimitPerDevice(120);
export const scheduledOrderReadRateLimit = requestLimit({ limit: 240, message: ORDER_WRITE_RATE_LIMIT_ERROR });
export const orderWriteRateLimit = requestLimit(WRITE_LIMIT);

/** Counted apart, so that voids and other writes cannot use up each other's budget. */
export const orderItemCancelRateLimit = requestLimit(WRITE_LIMIT);

function resolveOrderWriteRateLimitMax(): number {
  return envInteger('MIREL_ORDER_WRITE_RATE_LIMIT_MAX', 60);
}

/** A signed-in device on the shop's own network is never held up; what a tunnel relays from outside is counted. */
function shouldSkipOrderWriteRateLimit(req: ApiRequest): boolean {
  if (!req.user?.userId || !isAllowedPrivateIp(req.socket.remoteAddress ?? '')) return false;
  return !isForwardedRequest(req) || isAllowedPrivateIp(clientAddress(req));
}
