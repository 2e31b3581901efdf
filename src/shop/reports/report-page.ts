/** The frame and the tables of every printable report. A page has no script and loads nothing from outside. */
import {
  type ReportLabeler,
  type ReportLabelKey,
  reportLabeler,
  reportTextDirection,
} from '../../print/labels/report-labels.ts';
import { freeText, Html, type HtmlContent, html } from '../../rules/html.ts';
import { resolveReportLanguage } from '../settings/report-language.ts';
import { type Presentation, storePresentation } from './presentation.ts';

export const NO_VALUE = '—';

/**
 * Uses logical CSS properties only, so that a page mirrors in a right-to-left language. Figures stay left-to-right,
 * which keeps a minus before its number. Typed text may wrap anywhere, so it cannot push a table off the sheet.
 */
const COMMON_STYLE = new Html(`
body { margin: 0; color: #111; font: 11px/1.45 system-ui, "Segoe UI", Roboto, "Noto Sans", Arial, sans-serif; }
header, section { break-inside: avoid; margin-block-end: 14px; }
h1 { margin: 0; font-size: 20px; }
h2 { margin: 0 0 6px; font-size: 13px; }
p { margin: 3px 0; }
.report-title { font-size: 14px; font-weight: 600; }
table { width: 100%; border-collapse: collapse; }
th, td { padding: 4px 6px; border: 1px solid #d4d4d4; text-align: start; vertical-align: top; }
thead th { background: #f2f2f2; }
tbody th { font-weight: normal; }
.num { text-align: end; font-variant-numeric: tabular-nums; }
td.num { white-space: nowrap; direction: ltr; }
[dir=rtl] td.num { text-align: start; }
.bidi-text { unicode-bidi: plaintext; overflow-wrap: anywhere; }
.empty-row td { color: #555; font-style: italic; text-align: center; }`);

export interface Page extends Presentation {
  readonly language: string;
  readonly label: ReportLabeler;
}

/** A value as a machine reads it. Every cell keeps it in an attribute, beside what it shows to people. */
type RawValue = string | number | null;

export interface Column<Row> {
  readonly key: string;
  readonly head: ReportLabelKey;
  readonly numeric: boolean;
  raw(row: Row): RawValue;
  shown(row: Row): HtmlContent;
}

export interface SummaryRow {
  readonly metric: string;
  readonly head: string;
  readonly numeric: boolean;
  readonly raw: RawValue;
  readonly shown: HtmlContent;
}

interface PageContent {
  readonly title: string;
  /** The date or dates that follow the title. */
  readonly period: string;
  /** The line below the title. */
  readonly facts: readonly (readonly [name: ReportLabelKey, value: HtmlContent])[];
  readonly note?: Html;
  /** Added to the common rules. */
  readonly style: Html;
  readonly body: readonly HtmlContent[];
}

export function pageFor(requestedLanguage: string | undefined, unnamedStore?: string): Page {
  const language = resolveReportLanguage(requestedLanguage);
  return { ...storePresentation(unnamedStore), language, label: reportLabeler(language) };
}

export function writePage({ language, label, businessName }: Page, content: PageContent): string {
  const facts = content.facts.map(([name, value], index) => html`${index > 0 && ' · '}${label(name)}: ${value}`);
  return html`<!DOCTYPE html>
<html lang="${language}" dir="${reportTextDirection(language)}">
<head>
<meta charset="utf-8">
<title>${businessName} — ${content.title} — ${content.period}</title>
<style>${COMMON_STYLE}${content.style}</style>
</head>
<body>
<header>
<h1>${freeText(businessName)}</h1>
<p class="report-title">${content.title} — <span dir="ltr">${content.period}</span></p>
<p>${facts}</p>
${content.note}</header>
${content.body}</body>
</html>
`.markup;
}

/** Dates, times and codes read from the left in every language. */
export function boldFact(value: string | number): Html {
  return html`<strong dir="ltr">${value}</strong>`;
}

export function section({ label }: Page, name: string, heading: ReportLabelKey, content: HtmlContent): Html {
  return html`<section data-section="${name}">\n<h2>${label(heading)}</h2>\n${content}</section>\n`;
}

export function table<Row>(
  page: Page,
  columns: readonly Column<Row>[],
  rows: readonly Row[],
  attributesOf: (row: Row) => Html,
): Html {
  const cell = (row: Row, { key, numeric, raw, shown }: Column<Row>) =>
    html`<td${alignment(numeric)} data-col="${key}" data-value="${raw(row)}">${shown(row)}</td>`;
  const body = rows.map((row) => html`<tr ${attributesOf(row)}>${columns.map((column) => cell(row, column))}</tr>\n`);
  return tableFrame(page, columns, body);
}

export function summarySection(page: Page, rows: readonly SummaryRow[]): Html {
  const body = rows.map(({ metric, head, numeric, raw, shown }) => {
    const cells = html`<th scope="row">${head}</th><td${alignment(numeric)} data-value="${raw}">${shown}</td>`;
    return html`<tr data-section="summary" data-metric="${metric}" data-value="${raw}">${cells}</tr>\n`;
  });
  const columns = [
    { head: 'colMetric', numeric: false },
    { head: 'colValue', numeric: true },
  ] as const;
  return section(page, 'summary', 'sectionSummary', tableFrame(page, columns, body));
}

/** A selector of these metrics' rows in the summary. */
export function summaryRowSelector(metrics: readonly string[]): string {
  return metrics.map((metric) => `tr[data-metric="${metric}"]`).join(', ');
}

function tableFrame({ label }: Page, columns: readonly Pick<Column<never>, 'head' | 'numeric'>[], rows: Html[]): Html {
  const heads = columns.map(({ head, numeric }) => html`<th scope="col"${alignment(numeric)}>${label(head)}</th>`);
  const empty = html`<tr class="empty-row"><td colspan="${columns.length}">${label('empty')}</td></tr>\n`;
  return html`<table>\n<thead><tr>${heads}</tr></thead>\n<tbody>\n${rows.length > 0 ? rows : empty}</tbody>\n</table>\n`;
}

function alignment(numeric: boolean): HtmlContent {
  return numeric && html` class="num"`;
}
