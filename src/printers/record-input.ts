import type { PrinterRow } from '../db/rows/configuration.ts';
import { PRINTER_TEXT_SIZES } from '../print/text/text-size.ts';
import { type Fields, isOneOf, isSafeInteger, trimmedIfText, trimmedText } from '../rules/fields.ts';
import { refuse } from '../rules/refusal.ts';

const CONNECTION_TYPES = ['network', 'usb', 'webusb'] as const;
const PRINTER_COLUMN_WIDTHS = ['cols-32', 'cols-36', 'cols-40', 'cols-42', 'cols-44', 'cols-48'] as const;
/** Anything but control characters. */
const PRINTER_NAME_REGEX = /^[ -~\u0080-\uFFFF]{1,128}$/;

/** Undefined where the request says nothing. */
export type PrinterChanges = Partial<Omit<PrinterRow, 'id' | 'created_at' | 'updated_at'>>;

const isValidPort = (port: unknown): port is number => isSafeInteger(port) && port >= 1 && port <= 65_535;

export function readNewPrinter(body: Fields): PrinterChanges {
  const name = readName(trimmedIfText(body.name) || refuse(400, 'name is required'));
  if (!body.connection_type) refuse(400, 'connection_type is required');
  readConnectionType(body.connection_type);
  return { ...validatePrinterFields(body), name };
}

export function readPrinterChanges(body: Fields, stored: PrinterRow): PrinterChanges {
  return validatePrinterFields({ ...body, name: trimmedIfText(body.name) }, stored);
}

/** The fields are validated in the order in which they are written here. */
function validatePrinterFields(body: Fields, stored?: PrinterRow): PrinterChanges {
  const sent = <T>(field: string, read: (value: unknown, field: string) => T) =>
    body[field] === undefined ? undefined : read(body[field], field);
  const changes: PrinterChanges = {
    name: sent('name', readName),
    connection_type: sent('connection_type', readConnectionType),
    port: sent('port', readPort),
    is_default: sent('is_default', readFlag),
    cash_drawer_pulse_enabled: sent('cash_drawer_pulse_enabled', readFlag),
    paper_width: sent('paper_width', readPaperWidth),
    text_size: sent('text_size', readTextSize),
    ip_address: sent('ip_address', (address) => (typeof address === 'string' ? address : null)),
  };
  const { connection_type = stored?.connection_type, ip_address = stored?.ip_address } = changes;
  if (connection_type === 'network' && !trimmedText(ip_address)) {
    refuse(400, 'ip_address is required for network printers');
  }
  return changes;
}

function readName(name: unknown): string {
  if (typeof name === 'string' && PRINTER_NAME_REGEX.test(name)) return name;
  refuse(400, 'name must be 1-128 characters and cannot contain control characters.');
}

function readConnectionType(type: unknown) {
  return isOneOf(CONNECTION_TYPES, type) ? type : refuse(400, 'connection_type must be network | usb | webusb');
}

function readPort(port: unknown): number {
  return isValidPort(port) ? port : refuse(400, 'port must be an integer between 1 and 65535');
}

function readFlag(value: unknown, field: string): number {
  return typeof value === 'boolean' ? Number(value) : refuse(400, `${field} must be a boolean`);
}

function readPaperWidth(width: unknown) {
  if (isOneOf(PRINTER_COLUMN_WIDTHS, width)) return width;
  refuse(400, 'paper_width must be cols-32, cols-36, cols-40, cols-42, cols-44, or cols-48');
}

function readTextSize(size: unknown) {
  return isOneOf(PRINTER_TEXT_SIZES, size) ? size : refuse(400, 'text_size must be normal, large, or extra_large');
}
