import { createStaff, deactivateStaff, reactivateStaff, updateStaff } from '../../shop/identity/staff.ts';
import { getStaffDetail, listApprovers, listStaff } from '../../shop/identity/staff-directory.ts';
import { created } from '../http/answer.ts';
import { requireAnyPermission, requirePermission } from '../http/permission-guards.ts';
import { authRateLimit } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../http/request.ts';
import { router } from '../http/router.ts';

/** Each write then checks the role of the account that it changes. */
const requireStaffWrite = requireAnyPermission('staff.operational.manage', 'staff.privileged.manage');

/** Whoever may meet an action that needs approval must see who can give it. */
const requireApprovalSeeker = requireAnyPermission(
  'staff.view',
  'pos.use',
  'orders.read',
  'orders.create',
  'orders.status.update',
  'orders.discount.apply',
  'orders.item.void',
  'orders.item.cancel',
  'payments.take',
  'bills.discount.apply',
  'refunds.initiate',
  'refunds.view',
);

export const staffRoutes = router([
  ['GET', '/', requirePermission('staff.view'), (req) => ({ staff: listStaff(req.query) })],
  ['GET', '/approvers', requireApprovalSeeker, getApprovers],
  ['GET', '/:id', requirePermission('staff.view'), (req) => ({ staff: getStaffDetail(idOf(req)) })],
  [
    'POST',
    '/',
    requireStaffWrite,
    authRateLimit(),
    (req) => created({ staff: createStaff(bodyOf(req), userIdOf(req)) }),
  ],
  ['PUT', '/:id', requireStaffWrite, authRateLimit(), putStaff],
  ['POST', '/:id/deactivate', requireStaffWrite, (req) => ({ staff: deactivateStaff(idOf(req), userIdOf(req)) })],
  ['POST', '/:id/reactivate', requireStaffWrite, (req) => ({ staff: reactivateStaff(idOf(req), userIdOf(req)) })],
]);

function getApprovers() {
  const approvers = listApprovers();
  return { approvers, staff: approvers };
}

function putStaff(req: ApiRequest) {
  return { staff: updateStaff(idOf(req), bodyOf(req), userIdOf(req)) };
}
