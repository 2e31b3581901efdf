/*
 * Chooses one detection routine by runtime and platform and passes it the system and the signal; a
 * platform without a routine gives an empty list.
 */
import { isMasRuntime, THIS_MACHINE } from '../print-system.ts';
import type { DetectedPrinter } from './detected-printer.ts';
import { detectLinuxPrinters } from './linux.ts';
import { detectMacOSPrinters, detectPrintersViaIpp } from './macos.ts';
import { detectWindowsPrinters } from './windows.ts';

/** The printers that the operating system knows. Never fails: an error only shortens the list. */
export async function detectConnectedPrinters(signal?: AbortSignal, system = THIS_MACHINE): Promise<DetectedPrinter[]> {
  const detection = { system, signal };
  if (signal?.aborted) return [];
  // This test has to come before the plain macOS case, which would lead the sandboxed build into
  // the route that runs lpstat and lpoptions.
  if (isMasRuntime()) return system.platform === 'darwin' ? detectPrintersViaIpp(detection) : [];
  if (system.platform === 'darwin') return detectMacOSPrinters(detection);
  if (system.platform === 'win32') return detectWindowsPrinters(detection);
  return system.platform === 'linux' ? detectLinuxPrinters(detection) : [];
}
