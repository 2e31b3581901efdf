/** What is learnt of a queue on any system. Makes, models and widths are guesses, for the manager to confirm. */
import { matchSupportedPrinterProfile } from '../../print/escpos/profiles.ts';
import { CUPS_IN_ENGLISH, type PrintSystem } from '../print-system.ts';
import { RAW_PRINT_PORT } from '../transports/network.ts';

/**
 * Limits each program run, not the whole detection: on macOS three further runs follow for each
 * queue, one after the other.
 */
const PRINTER_DETECTION_TIMEOUT_MS = 10_000;

export interface MakeAndModel {
  make: string;
  model: string;
}

/**
 * `ipAddress` and `port` are set for network queues only, and `ipAddress` holds whatever host the
 * URI names, which may be a host name.
 */
export interface DetectedPrinter extends MakeAndModel {
  name: string;
  connectionType: 'network' | 'usb';
  deviceUri: string;
  driver?: string;
  status: 'idle' | 'printing' | 'offline';
  isDefault: boolean;
  ipAddress?: string;
  port?: number;
  paperWidth: string;
  profileId?: string;
}

export interface Detection {
  system: PrintSystem;
  signal?: AbortSignal;
}

type Queue = Pick<DetectedPrinter, 'name' | 'make' | 'model' | 'deviceUri' | 'driver' | 'status' | 'isDefault'>;

export const UNKNOWN_PRINTER: MakeAndModel = { make: 'Unknown', model: 'Thermal Printer' };

/**
 * Only lpstat gets the English environment, because its output is matched by English words. A
 * failed or timed-out run rejects, and the caller decides what that costs.
 */
export function ask({ system, signal }: Detection, program: string, ...args: string[]): Promise<string> {
  const env = program === 'lpstat' ? CUPS_IN_ENGLISH : undefined;
  return system.run(program, args, { timeout: PRINTER_DETECTION_TIMEOUT_MS, signal, env });
}

/** The queues of `lpstat -v`. */
export async function listCupsDevices(detection: Detection): Promise<{ name: string; deviceUri: string }[]> {
  const lines = (await ask(detection, 'lpstat', '-v')).matchAll(/device for ([^\s:]+):[ \t]*(.+)/g);
  return [...lines].map(([, name = '', deviceUri = '']) => ({ name, deviceUri: deviceUri.trim() }));
}

export function isNetworkUri(deviceUri: string): boolean {
  return /^(?:socket|ipps?|https?|lpd):\/\//i.test(deviceUri);
}

/**
 * A caller whose `deviceUri` is not a URI must pass `isNetwork` itself, as the Windows detection
 * does. For a local queue the spread of `false` adds neither address nor port.
 */
export function describeQueue(queue: Queue, isNetwork = isNetworkUri(queue.deviceUri)): DetectedPrinter {
  const { name, make, model, deviceUri, driver, status, isDefault } = queue;
  return annotateProfile({
    name,
    make,
    model,
    connectionType: isNetwork ? 'network' : 'usb',
    deviceUri,
    driver,
    status,
    isDefault,
    ...(isNetwork && parseDeviceUri(deviceUri)),
    paperWidth: guessPaperWidth(name, model),
  });
}

function annotateProfile(printer: DetectedPrinter): DetectedPrinter {
  const profile = matchSupportedPrinterProfile(printer.name, printer.make, printer.model);
  return profile ? { ...printer, profileId: profile.id } : printer;
}

/** "usb://EPSON/TM-T88V?serial=12" names its make and model. */
export function parseCupsDeviceUri(deviceUri: string): MakeAndModel | undefined {
  // The model stops at "?", which drops the serial number. If either part is missing the answer is
  // undefined, so that callers can fall back with `??`.
  const [, make, model] = /usb:\/\/([^/?]+)\/([^?]+)/.exec(deviceUri) ?? [];
  return make && model ? { make: percentDecoded(make), model: percentDecoded(model) } : undefined;
}

function parseDeviceUri(deviceUri: string): { ipAddress?: string; port: number } {
  const [, ipAddress, port] = /:\/\/([^:/\s]+)(?::(\d+))?/.exec(deviceUri) ?? [];
  return { ipAddress, port: Number(port) || RAW_PRINT_PORT };
}

function guessPaperWidth(name: string, model: string): string {
  const profile = matchSupportedPrinterProfile(name, model);
  // A known profile decides first. Otherwise a "58" anywhere in the name or model, as in "POS-58",
  // means 32 columns, and anything else 42.
  return profile?.defaultPaperWidth ?? (`${name} ${model}`.includes('58') ? 'cols-32' : 'cols-42');
}

function percentDecoded(text: string): string {
  try {
    // A stray percent sign, as in "100%", makes the decoder throw; the raw text is then kept, so
    // one odd URI cannot end the detection of the other queues.
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
