import { Refusal } from '../../../rules/refusal.ts';
import { runAccountingCheck } from '../../../shop/reports/accounting-check.ts';
import { dailyStats, daySummary, financialSummary } from '../../../shop/reports/dashboard.ts';
import { insights } from '../../../shop/reports/insights.ts';
import {
  priceExceptionReport,
  recentOrders,
  salesReport,
  taxComponentReport,
  topProductReport,
} from '../../../shop/reports/listings.ts';
import { loyaltyBonusReport, stampCardReport } from '../../../shop/reports/loyalty.ts';
import { DateRangeRefusal } from '../../../shop/reports/report-dates.ts';
import { staffAnalytics } from '../../../shop/reports/staff/analytics.ts';
import { tableReport } from '../../../shop/reports/table-use.ts';
import type { FailurePolicy } from '../../http/failures.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { plainFailures } from '../../http/plain-failures.ts';
import { failing, router } from '../../http/router.ts';
import { canViewFinancials, viewReports } from './frame.ts';
import { getCustomerSalesExport, getDailySalesExport, postDailySalesMessage } from './sales-exports.ts';

const viewFinancials = requirePermission('reports.financial.view');
const exportDailySales = requirePermission('reports.daily-sales.export');
const exportCustomerSales = requirePermission('reports.customer-sales.export');
const useWhatsApp = requirePermission('whatsapp.use');

const RANGE_FAILURES: FailurePolicy = {
  refused: (refusal) => (refusal instanceof DateRangeRefusal ? 'hb.backend.reports.date_range.invalid' : undefined),
};

const FINANCIAL_FAILURES: FailurePolicy = {
  // This capture point takes no facts.
  translate: (error) => (error instanceof DateRangeRefusal ? new Refusal(400, error.message) : undefined),
  refused: ({ status }) => (status === 400 ? 'hb.backend.reports.financial_summary.date_range' : undefined),
};

const getFinancialSummary = failing(FINANCIAL_FAILURES, (req) => ({ financialSummary: financialSummary(req.query) }));
const getTaxComponents = failing({ ...RANGE_FAILURES, logAs: '[API] Tax component report failed:' }, (req) => ({
  taxComponents: taxComponentReport(req.query),
}));
const getPriceExceptions = failing({ ...RANGE_FAILURES, logAs: '[API] Price exceptions report failed:' }, (req) => ({
  priceExceptions: priceExceptionReport(req.query),
}));
const getStaffAnalytics = failing(plainFailures('[API] Staff analytics error:'), (req) => staffAnalytics(req.query));
const getAccountingCheck = failing(
  plainFailures('[API] Accounting check failed:', 'Failed to run the accounting check'),
  runAccountingCheck,
);

/** The sales reports. Those of the drawer and the day close share the path and have a router of their own. */
export const reportRoutes = router(
  [
    ['GET', '/daily-stats', viewReports, dailyStats],
    ['GET', '/summary', viewReports, (req) => ({ summary: daySummary(req.query) })],
    ['GET', '/financial-summary', viewFinancials, getFinancialSummary],
    ['GET', '/tax-components', viewReports, getTaxComponents],
    ['GET', '/price-exceptions', viewReports, getPriceExceptions],
    ['GET', '/sales', viewReports, (req) => ({ sales: salesReport(req.query) })],
    ['GET', '/topProducts', viewReports, (req) => topProductReport(req.query, canViewFinancials(req))],
    ['GET', '/recentOrders', viewReports, (req) => ({ recentOrders: recentOrders(req.query) })],
    ['GET', '/tables', viewReports, tableReport],
    ['GET', '/insights', viewReports, (req) => insights(req.query, canViewFinancials(req))],
    ['GET', '/staff-analytics', viewReports, getStaffAnalytics],
    ['GET', '/accounting-check', viewFinancials, getAccountingCheck],
    ['GET', '/stamp-card', viewReports, failing(plainFailures(), (req) => stampCardReport(req.query))],
    ['GET', '/loyalty-bonus', viewFinancials, failing(plainFailures(), (req) => loyaltyBonusReport(req.query))],
    ['GET', '/daily-sales/export', exportDailySales, getDailySalesExport],
    ['POST', '/daily-sales/whatsapp', viewReports, exportDailySales, useWhatsApp, postDailySalesMessage],
    ['GET', '/customer-sales/export', exportCustomerSales, getCustomerSalesExport],
  ],
  { failures: RANGE_FAILURES },
);
