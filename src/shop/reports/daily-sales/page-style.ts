/*
 * Gives the printed sales report its own style rules: landscape paper, spacing between tables, the
 * look of warnings and notes, and the summary rows to hide. The hiding is done by a selector built
 * from metric names, so the rows remain in the markup.
 */
import { Html } from '../../../rules/html.ts';
import { summaryRowSelector } from '../report-page.ts';
import { PAYMENT_METRIC_PREFIX } from './labels.ts';

/** The header and the payments section show these already. Their rows stay in the page for their data attributes. */
const HIDDEN_METRICS = [
  'business_date',
  'from_date',
  'to_date',
  'day_count',
  'timezone',
  'business_day_start',
  'currency',
  'tax_detail_complete',
  'tax_detail_warning',
];
/**
 * The first part names its metrics one by one. The second matches by prefix, so a further payment
 * metric is hidden without being added to the list.
 */
const HIDDEN_SUMMARY_SELECTOR = `${summaryRowSelector(HIDDEN_METRICS)}, tr[data-metric^="${PAYMENT_METRIC_PREFIX}"]`;

export const PAGE_STYLE = new Html(`
@page { size: A4 landscape; margin: 10mm; }
table + table { margin-block-start: 8px; }
th { overflow-wrap: normal; word-break: keep-all; }
td[data-col="business_date"], td[data-col="product_sku"] { white-space: nowrap; }
.warning { break-inside: avoid; margin-block-end: 14px; padding: 6px 10px; border: 1px solid #c98a00; background: #fff7e0; }
.note { color: #555; font-size: 10px; font-style: italic; }
${HIDDEN_SUMMARY_SELECTOR} { display: none; }
`);
