/*
 * Opens and closes cash shifts and answers the questions a till asks around them. Reads that
 * prepare a write need the permission of that write: the handover figures that of opening, the
 * close preview that of closing. Refusals are trimmed by the `translate` functions before they are
 * answered.
 */
import { Refusal } from '../../rules/refusal.ts';
import { handoverExpected } from '../../shop/closing/handover.ts';
import { closePreview, closeShift } from '../../shop/closing/shift-close.ts';
import { cashDrawerPolicy } from '../../shop/drawer/gate.ts';
import { currentShift, openShift } from '../../shop/drawer/shifts.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf, userOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';
import { cashFailures, messageOnly } from './cash-failures.ts';

const open = requirePermission('cash.shifts.open');
const view = requirePermission('cash.shifts.view');
const close = requirePermission('cash.shifts.close');

const FAILURES = {
  open: cashFailures('session.open', { message: 'Failed to open shift', translate: messageOnly }),
  close: cashFailures('session.close', { message: 'Failed to close shift', translate: withoutDayClosedCode }),
  preview: { message: 'Failed to load shift close preview' },
  handover: { logAs: '[CashSessions] Handover expected stock error:' },
  policy: { message: 'Failed to read cash drawer settings' },
  current: { message: 'Failed to read current shift', translate: messageOnly },
} satisfies Record<string, FailurePolicy>;

/**
 * Several functions are used directly as handlers, so a parameter added to one of them would
 * receive the request.
 */
export const cashSessionRoutes = router([
  ['POST', '/open', open, failing(FAILURES.open, (req) => openShift(bodyOf(req), userIdOf(req)))],
  ['GET', '/handover', open, failing(FAILURES.handover, handoverExpected)],
  ['GET', '/drawer-policy', view, failing(FAILURES.policy, cashDrawerPolicy)],
  ['GET', '/current', view, failing(FAILURES.current, currentShift)],
  ['GET', '/current/close-preview', close, failing(FAILURES.preview, closePreview)],
  ['POST', '/:id/close', close, failing(FAILURES.close, postClose)],
]);

function postClose(req: ApiRequest) {
  // Passes the whole user, where opening a shift passes only the id.
  return closeShift(idOf(req), bodyOf(req), userOf(req));
}

/**
 * Must stay a function declaration: `FAILURES` uses it while the module loads, before this line is
 * reached.
 */
function withoutDayClosedCode(error: unknown) {
  // Only a `day_closed` refusal loses its extra fields, its code among them; status and message
  // stay. Anything else gives undefined and is left untranslated.
  return error instanceof Refusal && error.fields.code === 'day_closed' ? messageOnly(error) : undefined;
}
