/** The handlers of the order routes that reschedule and release a waiting order. */
import { releaseOrderNow, rescheduleOrder } from '../../shop/floor/waiting-orders.ts';
import { bodyOf, param, userOf } from '../http/request.ts';
import { failing } from '../http/router.ts';

export const patchSchedule = failing({ logAs: '[Orders] Schedule update error:' }, (req) => ({
  order: rescheduleOrder(param(req, 'id'), bodyOf(req).scheduled_for, userOf(req).userId),
}));

export const postRelease = failing({ logAs: '[Orders] Release error:' }, (req) =>
  releaseOrderNow(param(req, 'id'), userOf(req).userId),
);
