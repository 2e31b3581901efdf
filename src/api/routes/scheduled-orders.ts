/** The handlers of the order routes that reschedule and release a waiting order. */
import { releaseOrderNow, rescheduleOrder } from '../../shop/scheduling/waiting-orders.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { bodyOf, idOf, userIdOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing } from '../http/router.ts';

export const patchSchedule = failing({ logAs: '[Orders] Schedule update error:' }, (req) => ({
  order: rescheduleOrder(idOf(req), bodyOf(req).scheduled_for, userIdOf(req)),
}));

export const postRelease = failing(
  { logAs: '[Orders] Release error:' },
  leavingAtFirstWait((req) => releaseOrderNow(idOf(req), userIdOf(req), getHttpRequestSignal(req))),
);
