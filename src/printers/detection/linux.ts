/*
 * Lists the CUPS queues and gives each a make and model from the first source that has one: the
 * URI in the long lpstat report, the URI in the device list, then the USB devices that sysfs
 * shows. The report and the USB devices are read once, before the queues are listed, and are then
 * matched to them. A failed report costs only identities, while a failed device list gives an
 * empty result. Status and default are not asked for, so each queue comes out idle and not the
 * default.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { log } from '../../platform/log.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { ownValue } from '../../rules/fields.ts';
import {
  ask,
  type DetectedPrinter,
  type Detection,
  describeQueue,
  isNetworkUri,
  listCupsDevices,
  type MakeAndModel,
  parseCupsDeviceUri,
} from './detected-printer.ts';

const USB_PRINTER_CLASS = '07';

/**
 * Keys are lower-case hex without a prefix, so an id has to be lower-cased before the lookup.
 */
const THERMAL_PRINTER_VENDORS: Readonly<Record<string, string>> = {
  '04b8': 'Epson',
  '0456': 'Xprinter',
  '0519': 'Star Micronics',
  '0525': 'Star Micronics',
  '0416': 'Zjiang',
  '0419': 'Bixolon',
  '1d90': 'Citizen',
  '04f9': 'Brother',
};

/** Makers of USB-to-serial chips, whose id says nothing of the printer behind the chip. */
const BRIDGE_CHIP_VENDORS = ['1a86', '10c4', '0403'];

const GENERIC_PRINTER: MakeAndModel = { make: 'Generic', model: 'Thermal Printer' };

export async function detectLinuxPrinters(detection: Detection): Promise<DetectedPrinter[]> {
  const knownToCups = await getMakeModelFromLpstat(detection);
  // The report's own `catch` turns an abort into an empty text, so the signal must be looked at
  // here to stop the work.
  if (detection.signal?.aborted) return [];
  const pluggedIn = identifyUsbPrinter(detection.system.usbDevicesDir);
  try {
    return (await listCupsDevices(detection)).map((device) => {
      // A plugged-in device says nothing of a network queue, which therefore gets the generic
      // identity instead.
      const identity =
        knownToCups.get(device.name) ??
        parseCupsDeviceUri(device.deviceUri) ??
        (isNetworkUri(device.deviceUri) ? GENERIC_PRINTER : pluggedIn);
      return describeQueue({ ...device, ...identity, status: 'idle', isDefault: false });
    });
  } catch {
    log.warn('[Printer] Could not detect Linux printers');
    return [];
  }
}

async function getMakeModelFromLpstat(detection: Detection): Promise<Map<string, MakeAndModel>> {
  const identities = new Map<string, MakeAndModel>();
  let queue: string | undefined;
  for (const line of (await ask(detection, 'lpstat', '-l', '-p').catch(() => '')).split('\n')) {
    // The name is carried from line to line, because the "Device URI:" line that follows a
    // "printer Till is idle" line does not repeat it.
    queue = /^printer (\S+) is/.exec(line)?.[1] ?? queue;
    const identity = parseCupsDeviceUri(/Device URI:(.+)/.exec(line)?.[1]?.trim() ?? '');
    if (queue && identity) identities.set(queue, identity);
  }
  return identities;
}

/** A device cannot be matched to a queue, so every local queue that CUPS cannot identify gets the same result. */
function identifyUsbPrinter(devicesDir: string): MakeAndModel {
  let identity = GENERIC_PRINTER;
  for (const { vendorId, manufacturer, product } of getUsbPrinterVendorIds(devicesDir)) {
    const make = ownValue(THERMAL_PRINTER_VENDORS, vendorId);
    // A known vendor ends the search at once, even after a bridge chip was seen. A bridge chip's
    // own texts are only remembered, so a later known vendor still wins, and of several bridge
    // chips the last one counts.
    if (make) return { make, model: product || GENERIC_PRINTER.model };
    if (BRIDGE_CHIP_VENDORS.includes(vendorId) && manufacturer && product)
      identity = { make: manufacturer, model: product };
  }
  return identity;
}

function getUsbPrinterVendorIds(devicesDir: string) {
  // An entry with a colon is an interface of a device.
  const devices = (unlessUnreadable(() => readdirSync(devicesDir)) ?? []).filter((entry) => !entry.includes(':'));
  return devices.flatMap((device) => {
    const read = (file: string) => readSysfsSafe(join(devicesDir, device, file));
    // A different class, or a missing vendor id, leaves a falsy value here, and the device is
    // dropped.
    const vendorId = read('bDeviceClass') === USB_PRINTER_CLASS && read('idVendor')?.toLowerCase();
    return vendorId ? [{ vendorId, manufacturer: read('manufacturer'), product: read('product') }] : [];
  });
}

function readSysfsSafe(path: string): string | undefined {
  // Sysfs values end in a line break, which would make the comparison with the class and vendor
  // codes fail if it stayed.
  return unlessUnreadable(() => readFileSync(path, 'utf8').trim());
}
