/** The reports on the drawer and its closes: X and Z, shifts, reconciliation, the day's stock and money, exports. */

import { currentBusinessDate } from '../../../db/settings/business-day.ts';
import { now } from '../../../db/timestamps.ts';
import { isOneOf } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import { readClosureId } from '../../../shop/closing/closure-store.ts';
import {
  closedShiftStock,
  listShiftClosures,
  openShiftStock,
  requireShiftClosure,
  storedZReport,
} from '../../../shop/closing/closure-views.ts';
import { reconcileDay } from '../../../shop/closing/day-facts.ts';
import { serializeHtml } from '../../../shop/closing/exports/page.ts';
import {
  type CashCloseExportReport,
  exportFileName,
  shiftCloseExport,
  xReportExport,
  zReportExport,
} from '../../../shop/closing/exports/record.ts';
import { serializeCsv } from '../../../shop/closing/exports/tables.ts';
import { xReport } from '../../../shop/closing/live-day.ts';
import { reconcileClosedShift } from '../../../shop/closing/shift-facts.ts';
import { readZReportMessage } from '../../../shop/closing/z-message.ts';
import { businessDayWindow } from '../../../shop/drawer/business-days.ts';
import { hasPermission } from '../../../shop/identity/authorization.ts';
import { moneyDay } from '../../../shop/reports/money-day.ts';
import { readMoneyPeriod } from '../../../shop/reports/money-period.ts';
import { fromToRange, reportDate, strictDate } from '../../../shop/reports/report-dates.ts';
import { leavingAtFirstWait } from '../../http/database-admission.ts';
import { longRead } from '../../http/long-read.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { plainFailures } from '../../http/plain-failures.ts';
import { type ApiRequest, bodyOf, idOf, userIdOf } from '../../http/request.ts';
import { failing, type Handler, router } from '../../http/router.ts';
import { sendReport } from './delivery.ts';
import { canViewDayProfit, canViewFinancials, reportFile, reportLanguageParam, viewReports } from './frame.ts';

const TEXT_SERIALIZERS = { csv: serializeCsv, html: serializeHtml };

const plain = (logAs: string, handler: Handler) => failing(plainFailures(logAs), handler);

export const closingReportRoutes = router([
  ['GET', '/x-report', viewReports, (req) => ({ xReport: xReport(dateOf(req), canViewDayProfit(req)) })],
  ['GET', '/x-report/export', viewReports, plain('[API] X report export error:', exportXReport)],
  ['GET', '/z-report', viewReports, (req) => ({ zReport: storedZReport(dateOf(req), canViewDayProfit(req)) })],
  ['GET', '/z-report/export', viewReports, plain('[API] Z report export error:', exportZReport)],
  [
    'POST',
    '/cash-closes/:id/whatsapp',
    viewReports,
    requirePermission('whatsapp.use'),
    leavingAtFirstWait(sendZReport),
  ],
  ['GET', '/shift-closures', viewReports, plain('[API] Shift closures error:', getShiftClosures)],
  ['GET', '/shift-closures/:id/stock', viewReports, plain('[API] Shift stock error:', getShiftStock)],
  ['GET', '/shift-closures/:id/reconcile', viewReports, plain('[API] Shift reconcile error:', getShiftReconcile)],
  ['GET', '/shift-closures/:id/export', viewReports, plain('[API] Shift close export error:', exportShiftClose)],
  ['GET', '/open-shift/stock', viewReports, plain('[API] Open shift stock error:', openShiftStock)],
  ['GET', '/day-reconcile', viewReports, plain('[API] Day reconcile error:', getDayReconcile)],
  ['GET', '/day-stock', viewReports, plain('[API] Day stock error:', getDayStock)],
  ['GET', '/money-day', viewReports, plain('[API] Money day error:', getMoneyDay)],
  ['GET', '/money-period', viewReports, plain('[API] Money period error:', getMoneyPeriod)],
]);

const dateOf = (req: ApiRequest) => reportDate(req.query.date, currentBusinessDate());
const shiftCloseIdOf = (req: ApiRequest) => readClosureId(idOf(req), 'Invalid shift close id');

function exportXReport(req: ApiRequest) {
  const date = dateOf(req);
  return download(req, () => xReportExport(date, canViewDayProfit(req)));
}

function exportZReport(req: ApiRequest) {
  const date = dateOf(req);
  return download(req, () => zReportExport(date, canViewDayProfit(req)));
}

function exportShiftClose(req: ApiRequest) {
  const id = shiftCloseIdOf(req);
  return download(req, () => shiftCloseExport(requireShiftClosure(id)));
}

async function download(req: ApiRequest, readReport: () => CashCloseExportReport) {
  const { format } = req.query;
  if (!isOneOf(['csv', 'xlsx', 'html'], format)) refuse(400, 'format must be xlsx, csv, or html');
  const report = readReport();
  const name = exportFileName(report);
  const language = reportLanguageParam(req);
  if (format === 'xlsx') return reportFile(name, format, await longRead(req, 'closeWorkbook', report, language));
  return reportFile(name, format, TEXT_SERIALIZERS[format](report, language));
}

async function sendZReport(req: ApiRequest) {
  const sent = await sendReport(req, { ...readZReportMessage(idOf(req), bodyOf(req)), kind: 'z_report' });
  return sent ? { success: true, messageId: sent.messageId } : { fallback: true, reason: 'not_connected' };
}

function getShiftClosures(req: ApiRequest) {
  const to = reportDate(req.query.to, currentBusinessDate());
  return listShiftClosures(fromToRange(reportDate(req.query.from, to), to));
}

function getShiftStock(req: ApiRequest) {
  return closedShiftStock(requireShiftClosure(shiftCloseIdOf(req)));
}

function getShiftReconcile(req: ApiRequest) {
  return reconcileClosedShift(requireShiftClosure(shiftCloseIdOf(req)));
}

function getDayReconcile(req: ApiRequest) {
  const today = currentBusinessDate();
  return reconcileDay(strictDate(req.query.date, 'date') ?? today, req.query.profit === '1' && canViewDayProfit(req));
}

function getDayStock(req: ApiRequest) {
  return longRead(req, 'dayStock', strictDate(req.query.date, 'date'), canViewFinancials(req));
}

function getMoneyDay(req: ApiRequest) {
  const date = dateOf(req);
  const [periodStart, periodEnd] = businessDayWindow(date);
  const withProfit = canViewDayProfit(req);
  const withExpenses = hasPermission(userIdOf(req), 'expenses.view');
  return moneyDay({ date, periodStart, periodEnd, withProfit, withPayroll: withProfit, withExpenses, asOf: now() });
}

function getMoneyPeriod(req: ApiRequest) {
  if (!canViewDayProfit(req)) refuse(403, 'Forbidden');
  return longRead(req, 'moneyPeriod', readMoneyPeriod(req.query));
}
