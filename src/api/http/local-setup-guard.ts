import { secretsMatch } from '../../platform/digest.ts';
import { envFlag, envText } from '../../platform/environment.ts';
import { Refusal } from '../../rules/refusal.ts';
import { isDirectLoopbackRequest } from './client-address.ts';
import type { ApiRequest } from './request.ts';
import type { Guard } from './router.ts';

/** Setup and owner recovery need no session, so they are allowed only from the POS computer itself. */
export const requireLocalSetup: Guard = (req, _res, next) => {
  if (!isDirectLoopbackRequest(req) || !holdsSetupKey(req)) {
    throw new Refusal(403, 'Initial setup must be completed on the POS computer.');
  }
  next();
};

/** Hides a route from every register that has no setup key. */
export const requireConfiguredSetupKey: Guard = (_req, _res, next) => {
  if (!envText('PELLIC_SETUP_TOKEN')) throw new Refusal(404, 'Not found');
  next();
};

/** On a shared server loopback proves nothing, so a hosted register without a key admits nobody. */
function holdsSetupKey(req: ApiRequest): boolean {
  const key = envText('PELLIC_SETUP_TOKEN');
  return key ? secretsMatch(req.get('x-pellic-setup-token') ?? '', key) : !envFlag('PELLIC_HOSTED');
}
