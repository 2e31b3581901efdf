/** Which printer a job goes to. */
import type { PrinterRow } from '../db/rows/configuration.ts';
import { sql } from '../db/sql.ts';
import { log } from '../platform/log.ts';
import { refuse } from '../rules/refusal.ts';

/** A stored printer, or one of the two placeholders with id 0: the till's own printer and the preview printer. */
export interface PrintTarget extends Partial<Omit<PrinterRow, 'id'>> {
  id: string | 0;
  name: string;
  paper_width: string;
}

/** What a preview is laid out for while the shop has no printer. */
export const PREVIEW_PRINTER: PrintTarget = { id: 0, name: 'Default 80mm Preview', paper_width: '80mm' };

/** An id may come straight from a request. */
export function findPrinter(id: unknown): PrinterRow | undefined {
  return typeof id === 'string' ? sql<PrinterRow>('SELECT * FROM printers WHERE id = ?').get(id) : undefined;
}

export function requirePrinter(id: string): PrinterRow {
  return findPrinter(id) ?? refuse(404, 'Printer not found');
}

/** Of any connection type. */
export function getDefaultPrinter(): PrinterRow | undefined {
  return sql<PrinterRow>('SELECT * FROM printers WHERE is_default = 1 ORDER BY name LIMIT 1').get();
}

/** The default print target. Never a "webusb" printer, which only the browser that holds it can reach. */
export function getPrinterConfig(): PrinterRow | undefined {
  return sql<PrinterRow>(
    `SELECT * FROM printers WHERE connection_type != 'webusb' ORDER BY is_default DESC, name LIMIT 1`,
  ).get();
}

export function getBrowserPrinter(): PrinterRow | undefined {
  return sql<PrinterRow>(
    `SELECT * FROM printers WHERE connection_type = 'webusb' ORDER BY is_default DESC, name LIMIT 1`,
  ).get();
}

export function refuseWithoutPrinter(): never {
  refuse(400, 'No default printer configured. Add a printer in Settings.');
}

export function initPrinter(): void {
  try {
    const printer = getDefaultPrinter();
    if (printer) log.info(`[Printer] Default printer: ${printer.name} (${printer.connection_type})`);
    else log.info('[Printer] No default printer configured');
  } catch {
    log.info('[Printer] Printer initialization skipped (database not ready)');
  }
}
