import { now } from '../../db/timestamps.ts';
import { Refusal } from '../../rules/refusal.ts';
import { ExpenseServiceError } from '../../shop/expenses/refusals.ts';
import { addAttendance, attendanceState, checkIn, checkOut, deleteAttendance } from '../../shop/payroll/attendance.ts';
import { currentBonusRule, parseBonusRule, saveBonusRule } from '../../shop/payroll/bonus-rule.ts';
import { correctPaidMinutes } from '../../shop/payroll/corrections.ts';
import { readId } from '../../shop/payroll/input.ts';
import { getMyShiftPay } from '../../shop/payroll/own-shift.ts';
import { deletePayrollPayout, readPayout, recordPayout } from '../../shop/payroll/payouts.ts';
import { listStaffRates, readRates, saveRates } from '../../shop/payroll/rates.ts';
import { created } from '../http/answer.ts';
import { longRead } from '../http/long-read.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { plainFailures } from '../http/plain-failures.ts';
import { type ApiRequest, bodyOf, idOf, param, userIdOf } from '../http/request.ts';
import { failing, type Handler, router } from '../http/router.ts';

const mayReadPay = requirePermission('reports.financial.view');
const mayChangePay = requirePermission('staff.privileged.manage');
const worksShifts = requirePermission('cash.shifts.view');

const OK = { ok: true };

export const payrollRoutes = router([
  ['GET', '/', mayReadPay, task('report', (req) => longRead(req, 'payroll', req.query))],
  ['GET', '/rates', mayReadPay, task('rates read', () => ({ staff: listStaffRates() }))],
  ['PUT', '/rates/:userId', mayChangePay, task('rate update', putRates)],
  ['GET', '/bonus-rule', mayReadPay, task('bonus rule read', () => ({ rule: currentBonusRule() }))],
  ['PUT', '/bonus-rule', mayChangePay, task('bonus rule update', putBonusRule)],
  ['GET', '/my-shift', worksShifts, task('own shift read', getMyShift)],
  ['PUT', '/shifts/:sessionId/adjustment', mayChangePay, task('shift adjustment', putAdjustment)],
  ['POST', '/attendance/check-in', worksShifts, task('check-in', (req) => ({ attendance: checkIn(userIdOf(req)) }))],
  ['POST', '/attendance/check-out', worksShifts, task('check-out', (req) => ({ attendance: checkOut(userIdOf(req)) }))],
  ['POST', '/attendance', mayChangePay, task('attendance add', postAttendance)],
  ['DELETE', '/attendance/:id', mayChangePay, task('attendance delete', removeAttendance)],
  ['POST', '/payouts', mayChangePay, task('payout save', postPayout)],
  ['DELETE', '/payouts/:id', mayChangePay, task('payout delete', undoPayout)],
]);

function putRates(req: ApiRequest) {
  return saveRates(param(req, 'userId'), readRates(bodyOf(req)), userIdOf(req));
}

function putBonusRule(req: ApiRequest) {
  const rule = parseBonusRule(bodyOf(req));
  saveBonusRule(rule, userIdOf(req));
  return { rule };
}

function getMyShift(req: ApiRequest) {
  return { my_shift: getMyShiftPay(userIdOf(req), now()), attendance: attendanceState(userIdOf(req)) };
}

function putAdjustment(req: ApiRequest) {
  return correctPaidMinutes(readId(param(req, 'sessionId'), 'Invalid shift id'), bodyOf(req), userIdOf(req));
}

function postAttendance(req: ApiRequest) {
  addAttendance(bodyOf(req), userIdOf(req));
  return created(OK);
}

function removeAttendance(req: ApiRequest) {
  deleteAttendance(readId(idOf(req)));
  return OK;
}

function postPayout(req: ApiRequest) {
  return created(recordPayout(readPayout(bodyOf(req)), userIdOf(req)));
}

function undoPayout(req: ApiRequest) {
  deletePayrollPayout(readId(idOf(req)), { actorUserId: userIdOf(req), reason: 'Payroll payout undone' });
  return OK;
}

/** Names a handler in the log. Expense refusals always have a `code` here, and a store without a country is a 500. */
function task(name: string, handler: Handler): Handler {
  const plain = plainFailures(`[API] Payroll ${name} failed:`);
  const translate = (error: unknown) =>
    error instanceof ExpenseServiceError
      ? new Refusal(error.status, error.message, { code: null, ...error.fields })
      : plain.translate?.(error);
  return failing({ ...plain, translate }, handler);
}
