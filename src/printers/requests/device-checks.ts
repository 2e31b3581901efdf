/** The test pages and the drawer kick: bytes straight to one printer, with nothing stored. */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { DRAWER_PULSE } from '../../print/escpos/commands.ts';
import { capabilitiesForPrinter, registerPrinterFromBody, resolvePrinterProfile } from '../../print/escpos/profiles.ts';
import { buildTestPage } from '../../print/layouts/printer-check.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getOpenSession } from '../../shop/drawer/gate.ts';
import { tenantLanguage } from '../languages.ts';
import { getDefaultPrinter, type PrintTarget, requirePrinter } from '../targets.ts';
import { dispatchPrint, NO_ADDRESS } from '../transports/dispatch.ts';

const NO_ANSWER = 'Printer did not respond or print failed';

/** The manager gets the printer's own reason for a failure. The tills, in the functions below, do not. */
export async function testPrinter(id: string, { rasterProbe }: Fields, signal?: AbortSignal) {
  const printer = requirePrinter(id);
  const page = testPageFor(printer, rasterProbe === true);
  if (printer.connection_type === 'webusb') return { webusb: true, bytes: [...page] };
  const { ok, detail } = await sendTo(printer, page, signal);
  return ok ? {} : refuse(502, detail || NO_ANSWER, { detail });
}

export async function testActivePrinter(body: Fields, signal?: AbortSignal) {
  const printer = tillPrinter(body) ?? refuse(404, 'No default printer configured');
  const page = testPageFor(printer, false);
  if (printer.connection_type === 'webusb') return handedBack(printer, page);
  const { ok, detail } = await sendTo(printer, page, signal);
  if (ok) return {};
  log.error('[Printer] Active test print failed:', detail || NO_ANSWER);
  refuse(502, 'Test print failed');
}

export async function kickDrawer(body: Fields, signal?: AbortSignal) {
  if (!getOpenSession()) refuse(409, 'open_cash_shift_required');
  const printer = tillPrinter(body) ?? refuse(404, 'No printer configured for cash drawer kick');
  const pulse = Uint8Array.from(DRAWER_PULSE);
  if (printer.connection_type === 'webusb') return handedBack(printer, pulse);
  const { ok, detail } = await sendTo(printer, pulse, signal);
  if (ok) return {};
  log.error('[Printer] Cash drawer kick failed:', detail || 'Printer did not respond');
  refuse(502, 'Cash drawer kick failed');
}

function tillPrinter(body: Fields): PrintTarget | undefined {
  return getDefaultPrinter() ?? registerPrinterFromBody(body);
}

function handedBack({ name }: PrintTarget, bytes: Uint8Array) {
  return { webusb: true, bytes: [...bytes], printerName: name };
}

function sendTo(printer: PrintTarget, bytes: Uint8Array, signal: AbortSignal | undefined) {
  if (printer.connection_type === 'network' && !printer.ip_address) refuse(400, NO_ADDRESS);
  return dispatchPrint(printer, bytes, signal);
}

function testPageFor(printer: PrintTarget, rasterProbe: boolean): Uint8Array {
  const timezone = getSettingValue('timezone') || refuse(409, 'regional_not_configured');
  const profile = resolvePrinterProfile(printer);
  const paperWidth = printer.paper_width || profile.defaultPaperWidth;
  return buildTestPage({
    paperWidth,
    cutMode: profile.cutMode,
    language: tenantLanguage(),
    timezone,
    printedAt: now(),
    capabilities: rasterProbe ? capabilitiesForPrinter(profile, paperWidth) : undefined,
  });
}
