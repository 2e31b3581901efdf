/*
 * Asks Windows for all its printers in one PowerShell run and reads the answer as JSON. Each entry
 * with a name becomes a printer, its make and model guessed from the name and the driver. If the
 * run or the parsing fails, a shortened reason is logged and the list is empty.
 */
import { log } from '../../platform/log.ts';
import { fieldsOf, trimmedText } from '../../rules/fields.ts';
import {
  capWindowsPrintDetail,
  describePowerShellFailure,
  failingLoudly,
  windowsPowerShellCommandArgs,
} from '../windows/powershell.ts';
import { ask, type DetectedPrinter, type Detection, describeQueue } from './detected-printer.ts';
import { detectWindowsMakeModel } from './makers.ts';

/** Writes a list for several printers, a bare object for one, and nothing for none. */
const DETECT_WINDOWS_PRINTERS_SCRIPT =
  failingLoudly(`  $json = Get-CimInstance -ClassName Win32_Printer -Property Name, Default, PrinterStatus, DriverName |
    Select-Object -Property Name, Default, PrinterStatus, DriverName | ConvertTo-Json -Compress
  if ($json) { [Console]::Out.WriteLine($json) }`);

export async function detectWindowsPrinters(detection: Detection): Promise<DetectedPrinter[]> {
  try {
    const output = await ask(detection, 'powershell', ...windowsPowerShellCommandArgs(DETECT_WINDOWS_PRINTERS_SCRIPT));
    // No printers means no output, which the parser would reject as an error; `null` stands in for
    // it and yields no printer.
    const listed: unknown = JSON.parse(output.trim() || 'null');
    // Wrapping and flattening gives a bare object and a list the same shape.
    return [listed].flat().flatMap(describeEntry);
  } catch (error) {
    const detail = capWindowsPrintDetail(describePowerShellFailure(error));
    log.warn(`[Printer] Could not detect Windows printers via Get-CimInstance: ${detail}`);
    return [];
  }
}

function describeEntry(entry: unknown): DetectedPrinter[] {
  const { Name, DriverName, Default, PrinterStatus } = fieldsOf(entry);
  const name = trimmedText(Name);
  if (!name) return [];
  const driver = typeof DriverName === 'string' ? DriverName : '';
  const status = mapWindowsPrinterStatus(PrinterStatus);
  const queue = {
    name,
    ...detectWindowsMakeModel(name, driver),
    deviceUri: name,
    driver,
    status,
    isDefault: Default === true,
  };
  // `deviceUri` holds the queue name here, so it must not be examined as a URI. Each Windows queue
  // is therefore reported as "usb", without address or port.
  return [describeQueue(queue, false)];
}

/** Of the codes of Win32_Printer, 3 is idle, 4 printing and 5 warming up. */
function mapWindowsPrinterStatus(code: unknown): DetectedPrinter['status'] {
  if (code === 4) return 'printing';
  // Any other code, and a missing one, counts as offline.
  return code === 3 || code === 5 ? 'idle' : 'offline';
}
