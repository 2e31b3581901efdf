import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { detectConnectedPrinters } from '../../src/printers/detection/detect.ts';
import { THIS_MACHINE } from '../../src/printers/print-system.ts';
import { useRegister } from '../support/register.ts';

const register = useRegister();

/** A command fails unless its line begins with one of the keys. */
function detect(platform: string, outputs: Record<string, string>, usbDevicesDir = '/nonexistent') {
  const run = async (program: string, args: readonly string[]) => {
    const known = Object.entries(outputs).find(([command]) => [program, ...args].join(' ').startsWith(command));
    if (!known) throw new Error('Command failed');
    return known[1];
  };
  return detectConnectedPrinters(undefined, { ...THIS_MACHINE, platform, run, usbDevicesDir });
}

it.each([
  ['system default destination: Bar2\n', ['Bar2']],
  ['系统默认目的位置：Bar\n', ['Bar']],
  ['no system default destination\n', []],
])('takes only the whole name in %j for the default queue of macOS', async (answer, defaults) => {
  const devices = ['Bar', 'Bar2', 'default'].map((queue) => `device for ${queue}: usb://x\n`).join('');
  const printers = await detect('darwin', { 'lpstat -v': devices, 'lpstat -d': answer });
  expect(printers.filter(({ isDefault }) => isDefault).map(({ name }) => name)).toEqual(defaults);
});

it('lists the queues of macOS once each', async () => {
  const printers = await detect('darwin', {
    'lpstat -v':
      'device for EPSON_TM_T20: usb://x\ndevice for Xprinter: socket://10.0.0.9\ndevice for Xprinter: x\ndevice for Hall80: ipp://hall.local:631/p\n',
    'lpoptions -p EPSON': 'Vendor: Epson',
    'lpoptions -p Hall80': '',
    'lpstat -d': 'system default destination: Xprinter',
    'lpstat -p EPSON': 'printer EPSON_TM_T20 now printing',
    'lpstat -p Hall80': 'printer Hall80 is idle',
  });
  expect(printers).toMatchObject([
    {
      model: 'Epson Thermal',
      connectionType: 'usb',
      status: 'printing',
      isDefault: false,
      profileId: 'epson-tm-series',
      paperWidth: 'cols-48',
    },
    {
      model: 'Xprinter 58mm',
      ipAddress: '10.0.0.9',
      port: 9100,
      status: 'offline',
      isDefault: true,
      paperWidth: 'cols-32',
    },
    {
      model: '80mm Thermal Printer',
      ipAddress: 'hall.local',
      port: 631,
      status: 'idle',
      profileId: 'generic-escpos-80',
    },
  ]);
});

it('lists the printers of Windows, be they one or many', async () => {
  const bar = { Name: ' Bar TM-T88V ', DriverName: 'Receipt', Default: true, PrinterStatus: 5 };
  const windows = (listed: unknown) => detect('win32', { powershell: JSON.stringify(listed) });
  expect(await windows(bar)).toMatchObject([
    {
      name: 'Bar TM-T88V',
      model: 'TM-T88',
      driver: 'Receipt',
      status: 'idle',
      isDefault: true,
      connectionType: 'usb',
      paperWidth: 'cols-42',
    },
  ]);
  expect(await windows([{ Name: '' }, { Name: 'http://x', DriverName: 'Star', PrinterStatus: 7 }])).toMatchObject([
    { make: 'Star', status: 'offline', connectionType: 'usb' },
  ]);
  expect([await windows(null), await detect('win32', { powershell: 'oops' }), await detect('aix', {})]).toEqual([
    [],
    [],
    [],
  ]);
});

it('names a Linux queue by CUPS, else by the USB devices', async () => {
  const devices = join(register.dataDir, 'usb');
  const plugIn = (name: string, files: Record<string, string>) => {
    mkdirSync(join(devices, name), { recursive: true });
    for (const [file, text] of Object.entries({ bDeviceClass: '07', ...files }))
      writeFileSync(join(devices, name, file), `${text}\n`);
  };
  const outputs = {
    'lpstat -l -p': 'printer A is idle.\n\tDevice URI: usb://Star%20Micronics/TSP%1?serial=1\n',
    'lpstat -v': 'device for A: usb://a\ndevice for B: serial:/dev/ttyUSB0\ndevice for C: lpd://host\n',
  };
  const names = async () => (await detect('linux', outputs, devices)).map(({ make, model }) => `${make} / ${model}`);
  expect(await names()).toEqual(['Star Micronics / TSP%1', 'Generic / Thermal Printer', 'Generic / Thermal Printer']);
  plugIn('1-0', { idVendor: '04f9', bDeviceClass: '09' });
  plugIn('1-1', { idVendor: '1a86', manufacturer: 'Acme', product: 'P58' });
  expect((await names())[1]).toBe('Acme / P58');
  plugIn('1-2', { idVendor: '04B8' });
  expect((await names()).slice(1)).toEqual(['Epson / Thermal Printer', 'Generic / Thermal Printer']);
  expect(await detect('linux', {})).toEqual([]);
});
