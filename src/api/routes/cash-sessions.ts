import { cashDrawerPolicy } from '../../shop/drawer/gate.ts';
import { currentShift, openShift } from '../../shop/drawer/shifts.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { bodyOf, userOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';
import { cashFailures, wordsOnly } from './cash-failures.ts';

const open = requirePermission('cash.shifts.open');
const view = requirePermission('cash.shifts.view');

const FAILURES = {
  open: cashFailures('session.open', { message: 'Failed to open shift', translate: wordsOnly }),
  policy: { message: 'Failed to read cash drawer settings' },
  current: { message: 'Failed to read current shift', translate: wordsOnly },
} satisfies Record<string, FailurePolicy>;

export const cashSessionRoutes = router([
  ['POST', '/open', open, failing(FAILURES.open, (req) => openShift(bodyOf(req), userOf(req).userId))],
  ['GET', '/drawer-policy', view, failing(FAILURES.policy, cashDrawerPolicy)],
  ['GET', '/current', view, failing(FAILURES.current, currentShift)],
]);
