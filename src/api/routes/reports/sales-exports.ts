import { currentBusinessDate } from '../../../db/settings/business-day.ts';
import { isOneOf, trimmedText } from '../../../rules/fields.ts';
import { Refusal, refuse } from '../../../rules/refusal.ts';
import {
  customerSalesSheet,
  customerSalesWorkbookLabels,
  readCustomerSalesRange,
} from '../../../shop/reports/customer-sales.ts';
import { dailySalesDataset } from '../../../shop/reports/daily-sales/cache.ts';
import {
  DAILY_SALES_CSV_PARTS,
  serializeDailySalesExportCsv,
  serializeDailySalesExportXlsx,
} from '../../../shop/reports/daily-sales/files.ts';
import { formatDailySalesWhatsAppMessage } from '../../../shop/reports/daily-sales/message.ts';
import { serializeDailySalesExportHtml } from '../../../shop/reports/daily-sales/page.ts';
import {
  DailySalesExportValidationError,
  resolveDailySalesExportRange,
} from '../../../shop/reports/daily-sales/range.ts';
import { readRecipient } from '../../../shop/reports/recipient.ts';
import { periodSlug } from '../../../shop/reports/report-dates.ts';
import { writeCsv, writeWorkbook } from '../../../shop/reports/spreadsheets.ts';
import { plainFailures } from '../../http/plain-failures.ts';
import { bodyOf } from '../../http/request.ts';
import { failing } from '../../http/router.ts';
import { deliverReport } from './delivery.ts';
import { reportFile, reportLanguageParam } from './frame.ts';

export const getDailySalesExport = failing({ logAs: '[API] Daily sales export error:' }, async (req) => {
  const range = resolveDailySalesExportRange(req.query, currentBusinessDate());
  const { format, part } = req.query;
  const name = `daily-sales-${periodSlug(range)}`;
  if (format === 'csv') {
    if (!isOneOf(DAILY_SALES_CSV_PARTS, part)) {
      refuse(400, 'CSV export requires part=summary, part=daily, part=taxes, part=items or part=payments');
    }
    return reportFile(`${name}-${part}`, format, serializeDailySalesExportCsv(dailySalesDataset(range), part));
  }
  if (format !== 'xlsx' && format !== 'html') refuse(400, 'format must be xlsx, csv, or html');
  const serialize = format === 'xlsx' ? serializeDailySalesExportXlsx : serializeDailySalesExportHtml;
  return reportFile(name, format, await serialize(dailySalesDataset(range), reportLanguageParam(req)));
});

export const getCustomerSalesExport = failing(plainFailures('[API] Customer sales export error:'), async (req) => {
  const { format } = req.query;
  if (format !== 'xlsx' && format !== 'csv') refuse(400, 'format must be xlsx or csv');
  const range = readCustomerSalesRange(req.query);
  const sheet = customerSalesSheet(range);
  const content =
    format === 'csv'
      ? writeCsv(sheet)
      : await writeWorkbook([sheet], reportLanguageParam(req), customerSalesWorkbookLabels);
  return reportFile(`customer-sales-${periodSlug(range)}`, format, content);
});

export const postDailySalesMessage = failing(
  {
    logAs: '[API] Daily sales WhatsApp send error:',
    translate: (error) =>
      error instanceof DailySalesExportValidationError
        ? new Refusal(400, error.message, { reason: 'invalid_range' })
        : undefined,
  },
  (req) => {
    const fields = bodyOf(req);
    const phoneE164 = readRecipient(trimmedText(fields.phone_e164));
    const dataset = dailySalesDataset(resolveDailySalesExportRange(fields, currentBusinessDate()));
    return deliverReport(req, {
      phoneE164,
      body: formatDailySalesWhatsAppMessage(dataset),
      kind: 'daily_sales_report',
    });
  },
);
