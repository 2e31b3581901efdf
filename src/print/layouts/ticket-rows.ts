/** The rows that kitchen tickets and delivery slips have in common. Staff must be able to read them on any printer. */
import { type OrderTypeLine, spellOutOrderType, type TicketAddon, type TicketRow } from '../documents/ticket-lines.ts';
import type { DirectionalText, SemanticLabel } from '../documents/values.ts';
import { mergeThermalCapabilities, shouldUseOrderTypeFallback, thermalTextFallback } from '../escpos/capabilities.ts';
import { fillPlaceholders } from '../labels/placeholders.ts';
import { wrapLine } from '../text/display-cells.ts';
import { bold, centered, safePrinterText } from '../text/tokens.ts';
import { isRasterBound, normalizeText, type Paper, truncateShapedLine } from './fitting.ts';
import { quantitySuffix } from './money-rows.ts';
import { present, type Row, rowOf, wrappedRow } from './sheet.ts';
import { type TimeOptions, timeText } from './time-text.ts';
import { labelled, labelOf, printed } from './wording.ts';

export interface TicketRenderOptions extends Paper, TimeOptions {
  language?: string;
}

export const UNSUPPORTED_METADATA_PLACEHOLDER = '[UNSUPPORTED]';
const ADDON_MARK = '  + ';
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

function markedRow(mark: string, text: string, lines: string[]): Row {
  return rowOf(
    mark + text,
    lines.map((line, i) => (i === 0 ? mark : ' '.repeat(mark.length)) + line),
  );
}

function addonRow(addon: TicketAddon, { columns, capabilities }: Paper): Row {
  const text = printed(addon) + quantitySuffix(addon.quantity);
  const sent = normalizeText(text, capabilities);
  const whole = isRasterBound(text, capabilities);
  return markedRow(ADDON_MARK, text, whole ? [sent] : wrapLine(sent, columns - ADDON_MARK.length));
}

function instructionRow(text: string, paper: Paper): Row {
  const { lines } = wrappedRow(text, { ...paper, columns: paper.columns - INSTRUCTION_MARK.length });
  return markedRow(INSTRUCTION_MARK, text, lines);
}

/** Wrapped, never cut: the end of a dish may be its size, and that of an instruction an allergy. */
export function kotItemLines(item: TicketRow, style: (line: string) => string, paper: Paper): Row[] {
  const dish = `${item.quantity}x  ${printed(item.name)}`;
  return present(
    rowOf(dish, style(normalizeText(dish, paper.capabilities))),
    ...item.addons.map((addon) => addonRow(addon, paper)),
    item.specialInstructions && instructionRow(printed(item.specialInstructions), paper),
  );
}
