/** What the routers under /api/reports share: who sees what, and how they hand out files. */
import { hasAnyPermission, hasPermission } from '../../../shop/identity/authorization.ts';
import { type Answer, attachment, type Download } from '../../http/answer.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { type ApiRequest, queryText, userIdOf } from '../../http/request.ts';

const CONTENT_TYPES = {
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  csv: 'text/csv; charset=utf-8',
  html: 'text/html; charset=utf-8',
};

export const viewReports = requirePermission('reports.view');

export function canViewFinancials(req: ApiRequest): boolean {
  return hasPermission(userIdOf(req), 'reports.financial.view');
}

/** Whoever closes the day sees the profit that the close freezes. */
export function canViewDayProfit(req: ApiRequest): boolean {
  return hasAnyPermission(userIdOf(req), ['reports.financial.view', 'cash.day-close']);
}

/** The `lang` of the query as it was sent; none when it is blank. */
export function reportLanguageParam(req: ApiRequest): string | undefined {
  const language = queryText(req, 'lang');
  return language?.trim() ? language : undefined;
}

/** `name` is the file's name without its extension. */
export function reportDownload(name: string, format: keyof typeof CONTENT_TYPES): Omit<Download, 'content'> {
  return { fileName: `${name}.${format}`, contentType: CONTENT_TYPES[format] };
}

export function reportFile(name: string, format: keyof typeof CONTENT_TYPES, content: string | Buffer): Answer {
  return attachment({ ...reportDownload(name, format), content });
}
