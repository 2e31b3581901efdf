/*
 * Finds the macOS queues in one of two ways, and both end in `describeQueue`. The first lists them
 * with lpstat and then asks about each queue in turn: its options, whether it is the default, and
 * its state. The second gets the facts of all printers from the print service over IPP. Neither
 * throws: after an error the first keeps the printers described so far, and the second returns an
 * empty list.
 */
import { log } from '../../platform/log.ts';
import type { IppGroup } from '../ipp/messages.ts';
import {
  firstText,
  ippGetDefaultPrinterName,
  ippGetPrinters,
  PRINTER_PROCESSING,
  PRINTER_STOPPED,
  queueState,
} from '../ipp/operations.ts';
import {
  ask,
  type DetectedPrinter,
  type Detection,
  describeQueue,
  listCupsDevices,
  type MakeAndModel,
  parseCupsDeviceUri,
  UNKNOWN_PRINTER,
} from './detected-printer.ts';
import { detectMacOSMakeModel } from './makers.ts';

export async function detectMacOSPrinters(detection: Detection): Promise<DetectedPrinter[]> {
  const printers: DetectedPrinter[] = [];
  try {
    for (const { name, deviceUri } of await listCupsDevices(detection)) {
      // For a name listed twice the first URI stays, and the three program runs are not repeated.
      if (printers.some((printer) => printer.name === name)) continue;
      const identity = await getMacOSPrinterDetails(detection, name);
      const isDefault = await isMacOSDefaultPrinter(detection, name);
      const status = await getMacOSPrinterStatus(detection, name);
      // `attempt` hides an abort as missing answers, which would read as an offline printer, so
      // the queue in progress is discarded. Those already described are returned.
      if (detection.signal?.aborted) break;
      printers.push(describeQueue({ name, deviceUri, ...identity, status, isDefault }));
    }
  } catch (error) {
    log.warn('[Printer] Could not detect macOS printers:', error);
  }
  return printers;
}

/**
 * Undefined means that the program failed, which callers tell apart from an empty output.
 */
function attempt(detection: Detection, program: string, ...args: string[]): Promise<string | undefined> {
  return ask(detection, program, ...args).catch(() => undefined);
}

async function getMacOSPrinterDetails(detection: Detection, queue: string): Promise<MakeAndModel> {
  return detectMacOSMakeModel(queue, await attempt(detection, 'lpoptions', '-p', queue, '-l'));
}

/**
 * "system default destination: Till/receipt" gives "Till", as the name ends at a space or a slash.
 * Without a colon in the answer, no queue is the default.
 */
async function isMacOSDefaultPrinter(detection: Detection, queue: string): Promise<boolean> {
  // The text before the colon, and the colon itself, are in the system's language.
  return (await attempt(detection, 'lpstat', '-d'))?.match(/[:：]\s*([^\s/]+)/)?.[1] === queue;
}

async function getMacOSPrinterStatus(detection: Detection, queue: string): Promise<DetectedPrinter['status']> {
  const report = await attempt(detection, 'lpstat', '-p', queue);
  // A queue that cannot be asked about counts as offline, and "disabled" outranks "printing".
  if (report === undefined || /disabled/i.test(report)) return 'offline';
  return /printing/i.test(report) ? 'printing' : 'idle';
}

/** For the sandboxed build. */
export async function detectPrintersViaIpp({ system, signal }: Detection): Promise<DetectedPrinter[]> {
  try {
    // A failed question for the default costs only the default, while a failed printer list ends
    // in the `catch` below.
    const [groups, defaultName] = await Promise.all([
      ippGetPrinters(system.printService, signal),
      ippGetDefaultPrinterName(system.printService, signal).catch(() => null),
    ]);
    const named = groups.filter((group) => firstText(group, 'printer-name'));
    // Groups without a name are dropped before this count. One named printer without a known
    // default becomes the default; with two, neither does.
    const isOnlyChoice = !defaultName && named.length === 1;
    return named.map((group) => {
      const name = firstText(group, 'printer-name') ?? '';
      return describeQueue({ name, ...ippFacts(group), isDefault: isOnlyChoice || name === defaultName });
    });
  } catch (error) {
    log.warn('[Printer] Could not detect printers via local IPP:', error);
    return [];
  }
}

function ippFacts(group: IppGroup) {
  const deviceUri = firstText(group, 'device-uri') ?? '';
  // Only the first word is the make: "Star TSP100 Cutter" gives "Star" and "TSP100 Cutter". An
  // empty text splits into one empty word, so both parts fall back to the unknown printer.
  const [make, ...modelWords] = (firstText(group, 'printer-make-and-model') ?? '').split(' ');
  const identity = parseCupsDeviceUri(deviceUri) ?? {
    make: make || UNKNOWN_PRINTER.make,
    model: modelWords.join(' ') || UNKNOWN_PRINTER.model,
  };
  return { deviceUri, ...identity, status: ippStatus(group) };
}

function ippStatus(group: IppGroup): DetectedPrinter['status'] {
  const { state, isAcceptingJobs } = queueState(group);
  // Only an explicit `false` means offline; a printer that does not say whether it accepts jobs is
  // judged by its state.
  if (isAcceptingJobs === false || state === PRINTER_STOPPED) return 'offline';
  return state === PRINTER_PROCESSING ? 'printing' : 'idle';
}
