/** The shop's printers. While there are any, exactly one of them is the default. */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../db/connection.ts';
import type { PrinterRow } from '../db/rows/configuration.ts';
import { insertRow, sql, sqlValue, updateRow } from '../db/sql.ts';
import { now } from '../db/timestamps.ts';
import { capabilitiesForPrinter, resolvePrinterProfile } from '../print/escpos/profiles.ts';
import { normalizePrinterTextSize } from '../print/text/text-size.ts';
import type { Fields } from '../rules/fields.ts';
import { refuse } from '../rules/refusal.ts';
import { hasPermission } from '../shop/identity/authorization.ts';
import { readNewPrinter, readPrinterChanges } from './record-input.ts';
import { getDefaultPrinter, requirePrinter } from './targets.ts';
import { RAW_PRINT_PORT } from './transports/network.ts';

export function listPrinterRows(): PrinterRow[] {
  return sql<PrinterRow>('SELECT * FROM printers ORDER BY name').all();
}

/** Whoever may only print learns that a printer is ready, but not its address. */
export function listPrinters(userId: string) {
  if (hasPermission(userId, 'printers.manage')) {
    return sql<PrinterRow>('SELECT * FROM printers ORDER BY is_default DESC, name').all().map(printerShape);
  }
  const printer = getDefaultPrinter();
  return printer ? [printerReadinessShape(printer)] : [];
}

export function getPrinter(id: string) {
  return printerShape(requirePrinter(id));
}

export function createPrinter(body: Fields) {
  const printer = readNewPrinter(body);
  const id = randomUUID();
  withTxn(() => {
    insertRow<PrinterRow>('printers', {
      ...printer,
      id,
      port: printer.port ?? RAW_PRINT_PORT,
      paper_width: printer.paper_width ?? 'cols-42',
      created_at: now(),
      updated_at: now(),
    });
    if (printer.is_default) makeDefault(id);
    ensureDefaultPrinter();
  });
  return getPrinter(id);
}

export function updatePrinter(id: string, body: Fields) {
  const stored = requirePrinter(id);
  const changes = readPrinterChanges(body, stored);
  withTxn(() => {
    updateRow<PrinterRow>('printers', id, { ...changes, updated_at: now() });
    if (changes.is_default === 1) makeDefault(id);
    if (changes.is_default === 0 && stored.is_default) {
      makeDefault(oldestPrinterId(id) ?? refuse(409, 'At least one printer must remain default'));
    }
    ensureDefaultPrinter();
  });
  return getPrinter(id);
}

export function deletePrinter(id: string): void {
  const { is_default } = requirePrinter(id);
  withTxn(() => {
    if (is_default) makeDefault(oldestPrinterId(id) ?? refuse(409, 'Cannot delete the only default printer'));
    sql('DELETE FROM printers WHERE id = ?').run(id);
  });
}

export function setDefaultPrinter(id: string): void {
  requirePrinter(id);
  withTxn(() => makeDefault(id));
}

function makeDefault(id: string): void {
  sql('UPDATE printers SET is_default = 0').run();
  updateRow<PrinterRow>('printers', id, { is_default: 1, updated_at: now() });
}

function ensureDefaultPrinter(): void {
  const successor = getDefaultPrinter() ? undefined : oldestPrinterId();
  if (successor) makeDefault(successor);
}

function oldestPrinterId(otherThan: string | null = null): string | undefined {
  return sqlValue<string>('SELECT id FROM printers WHERE id IS NOT ? ORDER BY created_at, name LIMIT 1').get(otherThan);
}

function printerShape(row: PrinterRow) {
  const profile = resolvePrinterProfile(row);
  return {
    id: row.id,
    name: row.name,
    connection_type: row.connection_type,
    ip_address: row.ip_address,
    port: row.port,
    is_default: row.is_default,
    cash_drawer_pulse_enabled: row.cash_drawer_pulse_enabled,
    paper_width: row.paper_width,
    text_size: normalizePrinterTextSize(row.text_size),
    created_at: row.created_at,
    updated_at: row.updated_at,
    profile_id: profile.id,
    profile_name: `${profile.make} ${profile.model}`,
    capabilities: capabilitiesForPrinter(profile, row.paper_width || profile.defaultPaperWidth),
  };
}

function printerReadinessShape({ id, name, connection_type, is_default }: PrinterRow) {
  return { id, name, connection_type, is_default, readiness_state: 'configured' };
}
