import { currentBusinessDate } from '../../../db/settings/business-day.ts';
import { isOneOf, trimmedText } from '../../../rules/fields.ts';
import { Refusal, refuse } from '../../../rules/refusal.ts';
import { readCustomerSalesRange } from '../../../shop/reports/customer-sales.ts';
import { dailySalesRequest } from '../../../shop/reports/daily-sales/cache.ts';
import { DAILY_SALES_CSV_PARTS } from '../../../shop/reports/daily-sales/files.ts';
import {
  DailySalesExportValidationError,
  resolveDailySalesExportRange,
} from '../../../shop/reports/daily-sales/range.ts';
import { readRecipient } from '../../../shop/reports/recipient.ts';
import { periodSlug } from '../../../shop/reports/report-dates.ts';
import { longDownload, longRead } from '../../http/long-read.ts';
import { plainFailures } from '../../http/plain-failures.ts';
import { bodyOf } from '../../http/request.ts';
import { failing } from '../../http/router.ts';
import { deliverReport } from './delivery.ts';
import { reportDownload, reportFile, reportLanguageParam } from './frame.ts';

export const getDailySalesExport = failing({ logAs: '[API] Daily sales export error:' }, async (req) => {
  const range = resolveDailySalesExportRange(req.query, currentBusinessDate());
  const asked = dailySalesRequest(range);
  const { format, part } = req.query;
  const name = `daily-sales-${periodSlug(range)}`;
  if (format === 'csv') {
    if (!isOneOf(DAILY_SALES_CSV_PARTS, part)) {
      refuse(400, 'CSV export requires part=summary, part=daily, part=taxes, part=items or part=payments');
    }
    return reportFile(`${name}-${part}`, format, await longRead(req, 'dailySalesCsv', asked, part));
  }
  if (format !== 'xlsx' && format !== 'html') refuse(400, 'format must be xlsx, csv, or html');
  const read = format === 'xlsx' ? 'dailySalesWorkbook' : 'dailySalesPage';
  return reportFile(name, format, await longRead(req, read, asked, reportLanguageParam(req)));
});

export const getCustomerSalesExport = failing(plainFailures('[API] Customer sales export error:'), async (req, res) => {
  const { format } = req.query;
  if (format !== 'xlsx' && format !== 'csv') refuse(400, 'format must be xlsx or csv');
  const range = readCustomerSalesRange(req.query);
  const name = `customer-sales-${periodSlug(range)}`;
  if (format === 'csv') return longDownload(req, res, reportDownload(name, format), 'customerSalesCsv', range);
  return reportFile(name, format, await longRead(req, 'customerSalesWorkbook', range, reportLanguageParam(req)));
});

export const postDailySalesMessage = failing(
  {
    logAs: '[API] Daily sales WhatsApp send error:',
    translate: (error) =>
      error instanceof DailySalesExportValidationError
        ? new Refusal(400, error.message, { reason: 'invalid_range' })
        : undefined,
  },
  async (req) => {
    const fields = bodyOf(req);
    const phoneE164 = readRecipient(trimmedText(fields.phone_e164));
    const range = resolveDailySalesExportRange(fields, currentBusinessDate());
    const body = await longRead(req, 'dailySalesMessage', dailySalesRequest(range));
    return deliverReport(req, { phoneE164, body, kind: 'daily_sales_report' });
  },
);
