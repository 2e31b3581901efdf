import { log } from '../../platform/log.ts';
import { isMasRuntime, type PrintSystem, THIS_MACHINE } from '../print-system.ts';
import { classifiedFailure, failure, type PrintDispatchResult } from '../results.ts';
import type { PrintTarget } from '../targets.ts';
import { printViaCups } from './cups.ts';
import { printViaLocalIpp } from './local-ipp.ts';
import { printViaNetwork, RAW_PRINT_PORT } from './network.ts';
import { printViaUSBWindows } from './windows-spooler.ts';

export const NO_ADDRESS = 'No IP address configured';
const NO_USB_IN_STORE_BUILD = 'USB printers are not supported in the App Store build. Use a network printer.';

/** Sends the bytes once, without a retry. A network printer gets one job at a time, and a queue orders its own. */
export async function dispatchPrint(
  printer: PrintTarget,
  data: Uint8Array,
  signal?: AbortSignal,
  system = THIS_MACHINE,
): Promise<PrintDispatchResult> {
  switch (printer.connection_type) {
    case 'network':
      // A socket without a host would connect to this machine.
      if (!printer.ip_address) return failure(NO_ADDRESS);
      return printViaNetwork(printer.ip_address, printer.port || RAW_PRINT_PORT, data, signal);
    case 'usb':
      if (!isMasRuntime() || system.platform === 'darwin') return printViaUSB(data, printer.name, signal, system);
      log.error(`[Printer] ${NO_USB_IN_STORE_BUILD}`);
      return classifiedFailure(NO_USB_IN_STORE_BUILD);
    case 'webusb':
      log.info('[Printer] WebUSB printers are not printed by the desktop process');
      return failure('WebUSB printers are handled in the browser, not by the desktop app');
    default:
      log.error(`[Printer] Unsupported connection type: ${printer.connection_type}`);
      return failure(`Unsupported connection type: ${printer.connection_type}`);
  }
}

/** A "usb" printer is any queue of the operating system, which takes the bytes raw. */
async function printViaUSB(data: Uint8Array, queue: string, signal: AbortSignal | undefined, system: PrintSystem) {
  const { platform } = system;
  log.info('[Printer] printViaUSB called, platform:', platform, queue);
  if (platform === 'darwin' && isMasRuntime()) return printViaLocalIpp(data, queue, signal, system.printService);
  if (platform === 'darwin' || platform === 'linux') return printViaCups(data, queue, signal, system);
  if (platform === 'win32') return printViaUSBWindows(data, queue, signal, system);
  log.warn('[Printer] Unsupported platform:', platform);
  return classifiedFailure(`Unsupported platform: ${platform}`);
}
