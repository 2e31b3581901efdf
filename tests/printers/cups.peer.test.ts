import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { detectConnectedPrinters } from '../../src/printers/detection/detect.ts';
import { THIS_MACHINE } from '../../src/printers/print-system.ts';
import { dispatchPrint } from '../../src/printers/transports/dispatch.ts';
import { startTcpPrinter } from '../support/loopback.ts';
import { addPrinter } from '../support/printers.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

const shop = useShop();
const root = mkdtempSync(join(tmpdir(), 'mirel-cups-'));
const socketPath = join(root, 'cups.sock');
const payloads = join(root, 'payloads');
const EVERY_BYTE = Buffer.from(Array.from({ length: 256 }, (_, byte) => byte));
const MAC = { ...THIS_MACHINE, platform: 'darwin', printService: { ...THIS_MACHINE.printService, socketPath } };

let daemon: ChildProcess;
let device: Awaited<ReturnType<typeof startTcpPrinter>>;

const cups = (program: string, ...args: string[]) => execFileSync(program, args, { encoding: 'utf8', stdio: 'pipe' });

beforeAll(async () => {
  // Started as root, the daemon runs its backends as another user.
  chmodSync(root, 0o755);
  const folders = ['ServerRoot', 'RequestRoot', 'CacheDir', 'StateDir', 'TempDir', 'payloads'];
  for (const folder of folders) mkdirSync(join(root, folder));
  const files = [...folders.slice(0, -1), 'AccessLog', 'ErrorLog', 'PageLog', 'Printcap'].map(
    (key) => `${key} ${join(root, key)}`,
  );
  const settings = [
    `Listen ${socketPath}`,
    'Browsing No',
    '<Policy default>',
    '<Limit All>',
    'Order deny,allow',
    '</Limit>',
    '</Policy>',
  ];
  const [daemonConf, filesConf] = [join(root, 'ServerRoot', 'cupsd.conf'), join(root, 'ServerRoot', 'cups-files.conf')];
  writeFileSync(daemonConf, `${settings.join('\n')}\n`);
  writeFileSync(filesConf, `${files.join('\n')}\n`);
  vi.stubEnv('PATH', `${process.env.PATH}:/usr/sbin`);
  vi.stubEnv('CUPS_SERVER', socketPath);
  vi.stubEnv('TMPDIR', payloads);
  daemon = spawn('cupsd', ['-f', '-c', daemonConf, '-s', filesConf], { stdio: 'inherit' });
  await once(daemon, 'spawn');
  await vi.waitFor(() => expect(cups('lpstat', '-r')).toContain('is running'), { timeout: 30_000 });
});

afterAll(async () => {
  vi.unstubAllEnvs();
  if (daemon.kill()) await once(daemon, 'exit');
  rmSync(root, { recursive: true, force: true });
});

beforeEach(async () => {
  vi.stubEnv('MAS_BUILD', '');
  device = await startTcpPrinter();
  const uri = `socket://127.0.0.1:${device.port}/?snmp=false`;
  cups('lpadmin', '-p', 'Bar58', '-v', uri, '-o', 'job-sheets-default=standard,standard', '-E');
});

describe.each([
  ['lp', '', /^disabled since .*\d$/, /^lp: /],
  ['IPP', '1', /^print queue is disabled$/, /^Printer queue "Nowhere" was not found/],
])('through %s', (_road, sandboxed, disabled, unknown) => {
  const print = (name: string) =>
    dispatchPrint({ id: 'q', name, connection_type: 'usb', paper_width: '80mm' }, EVERY_BYTE, undefined, MAC);
  const detect = () => detectConnectedPrinters(undefined, MAC);
  beforeEach(() => void vi.stubEnv('MAS_BUILD', sandboxed));

  it('delivers the bytes untouched, and finds the queue', async () => {
    expect(await print('Bar58')).toEqual({ ok: true, jobId: sandboxed ? expect.any(Number) : undefined });
    expect(await device.nextJob()).toEqual(EVERY_BYTE);
    cups('lpadmin', '-d', 'Bar58');
    const queue = { name: 'Bar58', ipAddress: '127.0.0.1', port: device.port, isDefault: true, paperWidth: 'cols-32' };
    await expect.poll(detect, { timeout: 30_000 }).toMatchObject([{ ...queue, status: 'idle' }]);
  });

  it('refuses a queue that is unknown, rejects jobs or is disabled, and leaves no file', async () => {
    expect((await print('Nowhere')).detail).toMatch(unknown);
    cups('cupsreject', 'Bar58');
    expect((await print('Bar58')).detail).toBe('print queue is not accepting jobs');
    cups('cupsdisable', '-r', 'Out of paper', 'Bar58');
    expect((await print('Bar58')).detail).toMatch(disabled);
    expect(await detect()).toMatchObject([{ status: 'offline' }]);
    expect([cups('lpstat', '-o'), readdirSync(payloads)]).toEqual(['', []]);
  });
});

it('detects, stores and tests a queue through the API', async () => {
  const { printers } = await shop.owner.get('/api/printers/detect').ok();
  expect(printers).toMatchObject([{ name: 'Bar58', connectionType: 'network' }]);
  const { id } = await addPrinter(shop.owner, { name: 'Bar58', connection_type: 'usb' });
  await shop.owner.post(`/api/printers/${id}/test`).ok();
  expect(printOnPaper(await device.nextJob()).text).toContain('Mirel Printer Test');
});

it.each(['LANG', 'LC_MESSAGES'])('reads the queues of a Linux system whose %s is German', async (variable) => {
  for (const name of ['LC_ALL', 'LC_MESSAGES']) vi.stubEnv(name, undefined);
  cups('lpadmin', '-p', 'Küche', '-v', 'usb://EPSON/TM-T88V?serial=1');
  cups('cupsreject', 'Bar58');
  vi.stubEnv(variable, 'de_DE.UTF-8');
  onTestFinished(() => {
    cups('lpadmin', '-x', 'Küche');
    vi.stubEnv(variable, undefined);
  });
  expect(cups('lpstat', '-v')).toContain('Gerät für Bar58');

  expect((await shop.owner.get('/api/printers/detect').ok()).printers).toMatchObject([
    { name: 'Bar58' },
    { name: 'Küche', make: 'EPSON', model: 'TM-T88V', profileId: 'epson-tm-series' },
  ]);
  const refused = await dispatchPrint(
    { id: 'q', name: 'Bar58', connection_type: 'usb', paper_width: '80mm' },
    EVERY_BYTE,
  );
  expect(refused.detail).toBe('print queue is not accepting jobs');
});
