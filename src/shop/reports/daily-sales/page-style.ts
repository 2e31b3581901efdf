import { Html } from '../../../rules/html.ts';
import { PAYMENT_METRIC_PREFIX } from './labels.ts';

/** The header and the payments section show these already. Their rows stay in the page for their data attributes. */
const HIDDEN_SUMMARY_SELECTOR = [
  'business_date',
  'from_date',
  'to_date',
  'day_count',
  'timezone',
  'business_day_start',
  'currency',
  'tax_detail_complete',
  'tax_detail_warning',
]
  .map((metric) => `tr[data-metric="${metric}"]`)
  .concat(`tr[data-metric^="${PAYMENT_METRIC_PREFIX}"]`)
  .join(', ');

export const PAGE_STYLE = new Html(`
@page { size: A4 landscape; margin: 10mm; }
body { margin: 0; color: #1a1a1a; font: 11px/1.4 system-ui, "Noto Sans", sans-serif; }
header, section, .warning { break-inside: avoid; margin-block-end: 14px; }
h1 { margin: 0; font-size: 20px; }
h2 { margin: 0 0 6px; font-size: 14px; }
p { margin: 3px 0; }
table { width: 100%; border-collapse: collapse; }
table + table { margin-block-start: 8px; }
th, td { padding: 4px 6px; border-block-end: 1px solid #ddd; text-align: start; vertical-align: top; }
th { overflow-wrap: normal; word-break: keep-all; }
thead th { background: #f2f2f2; }
tbody th { font-weight: normal; }
.report-title { font-size: 14px; font-weight: 600; }
.num { text-align: end; font-variant-numeric: tabular-nums; }
td.num, td[data-col="business_date"], td[data-col="product_sku"] { white-space: nowrap; }
.bidi-text { unicode-bidi: plaintext; }
.warning { padding: 6px 10px; border: 1px solid #c98a00; background: #fff7e0; }
.note { color: #555; font-size: 10px; font-style: italic; }
.empty-row td { color: #555; font-style: italic; text-align: center; }
${HIDDEN_SUMMARY_SELECTOR} { display: none; }
`);
