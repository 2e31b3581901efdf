import { assertMasterPin } from '../../shop/identity/master-pin.ts';
import { clientAddress } from './client-address.ts';
import { bodyOf } from './request.ts';
import type { Guard } from './router.ts';

/** Demands the Master PIN in the body's `master_pin`. */
export const requireMasterPin: Guard = (req, _res, next) => {
  assertMasterPin(bodyOf(req).master_pin, clientAddress(req));
  next();
};
