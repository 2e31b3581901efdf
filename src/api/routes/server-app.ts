import { getSettingValue } from '../../db/settings/settings-store.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { bearerToken } from '../../shop/identity/session-tokens.ts';
import { endSession } from '../../shop/identity/sessions.ts';
import { describeWaiter, requireWaiter, signInWaiter } from '../../shop/identity/waiter-sessions.ts';
import { readPosSortSettings } from '../../shop/settings/preferences.ts';
import { getRegionalSnapshot } from '../../shop/settings/regional.ts';
import { clientAddress } from '../http/client-address.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { forwardToMainApi } from '../http/forwarding.ts';
import { missingCountryAsCode } from '../http/plain-failures.ts';
import { lockoutMessageOnly, loginAuthRateLimit } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf, userIdOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { demanding, failing, type Route, router } from '../http/router.ts';
import { requireServerAppEnabled as switchedOn } from '../http/switch-guards.ts';
import { deviceHealthRoute } from './device-health.ts';

// These count the shop's own network too: the main listener sees every forwarded call as coming from this machine.
const generalLimit = requestLimit({ limit: 600 });
const newCustomerLimit = requestLimit({ limit: 150 });
const printLimit = requestLimit({ limit: 30 });

const FAILURES: FailurePolicy = {
  logAs: '[Server App] Error:',
  translate: missingCountryAsCode,
};

const SIGN_IN: FailurePolicy = { logAs: '[Server App] Login error:', translate: lockoutMessageOnly };

const requireServerAppAuth = demanding(['server-app.use'], (req, res, next) =>
  switchedOn(req, res, () => {
    req.user = requireWaiter(bearerToken(req.headers.authorization));
    next();
  }),
);

/** All that a waiter's terminal can reach. The main listener applies its own permissions to what is forwarded. */
export const serverAppRoutes = router(
  [
    deviceHealthRoute('Mirel Server App'),
    ['GET', '/api/server-app/info', generalLimit, switchedOn, getStoreInfo],
    ['POST', '/api/auth/login', loginAuthRateLimit(), switchedOn, failing(SIGN_IN, postLogin)],
    ['GET', '/api/auth/me', generalLimit, requireServerAppAuth, (req) => ({ user: describeWaiter(userIdOf(req)) })],
    ['POST', '/api/auth/logout', generalLimit, requireServerAppAuth, postLogout],

    forwarded('GET', '/api/categories'),
    forwarded('GET', '/api/products'),
    forwarded('GET', '/api/products/popularity'),
    // An image tag cannot send a token.
    forwarded('GET', '/api/products/:id/image', generalLimit, switchedOn),
    forwarded('GET', '/api/tables'),
    forwarded('POST', '/api/tables/:id/move-order'),
    forwarded('GET', '/api/orders'),
    forwarded('POST', '/api/orders'),
    forwarded('POST', '/api/orders/:id/items'),
    forwarded('GET', '/api/customers-search'),
    forwarded('GET', '/api/crm/lookup'),
    forwarded('POST', '/api/customers', newCustomerLimit),
    forwarded('POST', '/api/printers/print-kot', printLimit),
    forwarded('POST', '/api/printers/print-bill', printLimit),
  ],
  { failures: FAILURES },
);

function forwarded(method: Route[0], path: string, limit = generalLimit, gate = requireServerAppAuth): Route {
  return [method, path, limit, gate, (req) => forwardToMainApi(req, path)];
}

function getStoreInfo() {
  const regional = getRegionalSnapshot();
  return {
    language: getSettingValue('language') || null,
    country: regional.country,
    currency: regional.currency,
    currency_symbol: regional.currencySymbol,
    currency_position: regional.currencyPosition,
    currency_fraction_digits: regional.currencyFractionDigits,
    kds_enabled: isKdsEnabled(),
    ...readPosSortSettings(),
  };
}

function postLogin(req: ApiRequest) {
  return signInWaiter(bodyOf(req), clientAddress(req));
}

function postLogout(req: ApiRequest) {
  endSession(bearerToken(req.headers.authorization));
  return { success: true };
}
