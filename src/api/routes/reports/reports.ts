import { Refusal } from '../../../rules/refusal.ts';
import { dailyStats, daySummary } from '../../../shop/reports/dashboard.ts';
import { recentOrders } from '../../../shop/reports/listings.ts';
import { DateRangeRefusal } from '../../../shop/reports/report-dates.ts';
import { tableReport } from '../../../shop/reports/table-use.ts';
import type { FailurePolicy } from '../../http/failures.ts';
import { longRead } from '../../http/long-read.ts';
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

const getFinancialSummary = failing(FINANCIAL_FAILURES, async (req) => ({
  financialSummary: await longRead(req, 'financialSummary', req.query),
}));
const getTaxComponents = failing({ ...RANGE_FAILURES, logAs: '[API] Tax component report failed:' }, async (req) => ({
  taxComponents: await longRead(req, 'taxComponents', req.query),
}));
const getPriceExceptions = failing(
  { ...RANGE_FAILURES, logAs: '[API] Price exceptions report failed:' },
  async (req) => ({ priceExceptions: await longRead(req, 'priceExceptions', req.query) }),
);
const getStaffAnalytics = failing(plainFailures('[API] Staff analytics error:'), (req) =>
  longRead(req, 'staffAnalytics', req.query),
);
const getAccountingCheck = failing(
  plainFailures('[API] Accounting check failed:', 'Failed to run the accounting check'),
  (req) => longRead(req, 'accountingCheck'),
);

/** The sales reports. Those of the drawer and the day close share the path and have a router of their own. */
export const reportRoutes = router(
  [
    ['GET', '/daily-stats', viewReports, dailyStats],
    ['GET', '/summary', viewReports, (req) => ({ summary: daySummary(req.query) })],
    ['GET', '/financial-summary', viewFinancials, getFinancialSummary],
    ['GET', '/tax-components', viewReports, getTaxComponents],
    ['GET', '/price-exceptions', viewReports, getPriceExceptions],
    ['GET', '/sales', viewReports, async (req) => ({ sales: await longRead(req, 'sales', req.query) })],
    ['GET', '/topProducts', viewReports, (req) => longRead(req, 'topProducts', req.query, canViewFinancials(req))],
    ['GET', '/recentOrders', viewReports, (req) => ({ recentOrders: recentOrders(req.query) })],
    ['GET', '/tables', viewReports, tableReport],
    ['GET', '/insights', viewReports, (req) => longRead(req, 'insights', req.query, canViewFinancials(req))],
    ['GET', '/staff-analytics', viewReports, getStaffAnalytics],
    ['GET', '/accounting-check', viewFinancials, getAccountingCheck],
    ['GET', '/stamp-card', viewReports, failing(plainFailures(), (req) => longRead(req, 'stampCard', req.query))],
    [
      'GET',
      '/loyalty-bonus',
      viewFinancials,
      failing(plainFailures(), (req) => longRead(req, 'loyaltyBonus', req.query)),
    ],
    ['GET', '/daily-sales/export', exportDailySales, getDailySalesExport],
    ['POST', '/daily-sales/whatsapp', viewReports, exportDailySales, useWhatsApp, postDailySalesMessage],
    ['GET', '/customer-sales/export', exportCustomerSales, getCustomerSalesExport],
  ],
  { failures: RANGE_FAILURES },
);
