import { Html } from '../../../rules/html.ts';

/** The header shows these. They stay in the page for whoever reads its attributes. */
const HIDDEN_SUMMARY_SELECTOR = ['Business Date', 'Period Start', 'Period End']
  .map((name) => `tr[data-metric="${name}"]`)
  .join(', ');

/** Logical sides only, so that the page mirrors in a right-to-left language. */
export const PAGE_STYLE = new Html(`
@page { size: A4 portrait; margin: 12mm; }
body { margin: 0; color: #111; font: 11px/1.45 system-ui, "Segoe UI", Roboto, "Noto Sans", Arial, sans-serif; }
header, section { break-inside: avoid; margin-block-end: 16px; }
h1 { margin: 0; font-size: 20px; }
h2 { margin: 0 0 6px; font-size: 12px; letter-spacing: 0.04em; text-transform: uppercase; }
.title { margin: 2px 0; font-size: 14px; font-weight: 600; }
.meta { margin: 0; color: #555; }
table { width: 100%; border-collapse: collapse; }
th, td { padding: 4px 8px; border: 1px solid #d4d4d4; text-align: start; vertical-align: top; }
thead th { background: #f2f2f2; }
th[scope="row"] { width: 42%; font-weight: 500; }
.num { text-align: end; font-variant-numeric: tabular-nums; white-space: nowrap; }
h1, .bidi-text { unicode-bidi: plaintext; }
.exact-num { color: #777; font-size: 0.85em; }
.empty-row td { text-align: center; font-style: italic; }
${HIDDEN_SUMMARY_SELECTOR} { display: none; }
`);
