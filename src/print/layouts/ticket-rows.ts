/** The rows that kitchen tickets and delivery slips have in common. Staff must be able to read them on any printer. */
import { type OrderTypeLine, spellOutOrderType, type TicketRow } from '../documents/ticket-lines.ts';
import type { DirectionalText, SemanticLabel } from '../documents/values.ts';
import { mergeThermalCapabilities, shouldUseOrderTypeFallback, thermalTextFallback } from '../escpos/capabilities.ts';
import { fillPlaceholders } from '../labels/placeholders.ts';
import { bold, centered, safePrinterText } from '../text/tokens.ts';
import { isRasterBound, type Paper, truncate, truncateShapedLine } from './fitting.ts';
import { addonLabel, quantitySuffix } from './money-rows.ts';
import { present, type Row, rowOf, wrappedRow } from './sheet.ts';
import { type TimeOptions, timeText } from './time-text.ts';
import { labelled, labelOf, printed } from './wording.ts';

export interface TicketRenderOptions extends Paper, TimeOptions {
  language?: string;
}

export const UNSUPPORTED_METADATA_PLACEHOLDER = '[UNSUPPORTED]';
const INSTRUCTION_MARK = '  >> ';

const capabilitiesOf = (paper: Paper) => mergeThermalCapabilities(paper.capabilities, paper.arabicShaping);

/** The text when it will print, natively or as an image; else the fallback. */
export function thermalSafeText(text: string, fallback: string, paper: Paper): string {
  const capabilities = capabilitiesOf(paper);
  return isRasterBound(text, capabilities) ? text : thermalTextFallback(text, fallback, capabilities);
}

function thermalSafeMetadataValue(value: string, paper: Paper): string {
  return thermalSafeText(value, UNSUPPORTED_METADATA_PLACEHOLDER, paper);
}

function formatOrderNumberLabel(label: SemanticLabel, orderNumber: DirectionalText): string {
  return safePrinterText(fillPlaceholders(label.primary, { number: orderNumber.text }));
}

function headerRow(text: string, fallback: string, paper: Paper): Row {
  return rowOf(text, truncateShapedLine(thermalSafeText(text, fallback, paper), paper));
}

/** Falls back to the English label, and keeps the value if that at least can print. */
export function factRow(text: string, englishLabel: string, value: DirectionalText, paper: Paper): Row {
  return headerRow(text, englishLabel + thermalSafeMetadataValue(printed(value), paper), paper);
}

export function titleRows(banner: SemanticLabel, english: string, paper: Paper): Row[] {
  const title = headerRow(labelOf(banner), english, paper);
  return [{ ...title, lines: title.lines.map((line) => centered(bold(line))) }, rowOf('')];
}

export function orderNumberRow(
  header: { orderNumberLabel: SemanticLabel; orderNumber: DirectionalText },
  paper: Paper,
): Row {
  const { orderNumberLabel, orderNumber } = header;
  return factRow(formatOrderNumberLabel(orderNumberLabel, orderNumber), 'Order #', orderNumber, paper);
}

export function orderTypeRow({ label, value, code }: OrderTypeLine, paper: Paper): Row {
  const text = labelled(label, value.text);
  const fallback = `Type: ${safePrinterText(spellOutOrderType(code))}`;
  if (shouldUseOrderTypeFallback(text, capabilitiesOf(paper))) return rowOf(text, truncateShapedLine(fallback, paper));
  return headerRow(text, fallback, paper);
}

export function timeRow(
  header: { timeLabel: SemanticLabel; timestamp: DirectionalText },
  options: TicketRenderOptions,
): Row {
  const at = (locale: string | undefined) => timeText(header.timestamp.text, { locale, timezone: options.timezone });
  return headerRow(labelled(header.timeLabel, at(options.locale)), `Time: ${at('en-US')}`, options);
}

/** Wrapped, never cut: the end of an instruction may name an allergy. */
function instructionRow(text: string, paper: Paper): Row {
  const indent = INSTRUCTION_MARK.length;
  const { lines } = wrappedRow(text, { ...paper, columns: paper.columns - indent });
  return rowOf(
    INSTRUCTION_MARK + text,
    lines.map((line, i) => (i === 0 ? INSTRUCTION_MARK : ' '.repeat(indent)) + line),
  );
}

export function kotItemLines(item: TicketRow, style: (line: string) => string, paper: Paper): Row[] {
  const prefix = `${item.quantity}x  `;
  const name = printed(item.name);
  const addonRows = item.addons.map((addon) => {
    const room = Math.max(1, paper.columns - 4 - quantitySuffix(addon.quantity).length);
    const label = (text: string) => addonLabel({ name: text, quantity: addon.quantity });
    return rowOf(label(printed(addon)), label(truncate(printed(addon), room, paper.capabilities)));
  });
  return present(
    rowOf(prefix + name, style(prefix + truncateShapedLine(name, paper, paper.columns - prefix.length))),
    ...addonRows,
    item.specialInstructions && instructionRow(printed(item.specialInstructions), paper),
  );
}
