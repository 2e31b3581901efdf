import dns from 'node:dns';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { createServer, isIP, Socket } from 'node:net';
import { dirname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { classifyPrintFailure } from '../../src/printers/failure-classes.ts';
import { parseIppResponse } from '../../src/printers/ipp/messages.ts';
import { type PrintSystem, THIS_MACHINE } from '../../src/printers/print-system.ts';
import { dispatchPrint } from '../../src/printers/transports/dispatch.ts';
import { printViaNetwork } from '../../src/printers/transports/network.ts';
import { sanitizePowerShellStderr } from '../../src/printers/windows/error-stream.ts';
import { listenForTest, startHttpPeer, startTcpPrinter } from '../support/loopback.ts';
import { closedPort, switchedOffPort } from '../support/printers.ts';
import { useRegister } from '../support/register.ts';

useRegister();
afterEach(() => vi.unstubAllEnvs());

const BYTES = Buffer.from('1b4000ff0a', 'hex');
const toQueue = (name: string, system: Partial<PrintSystem>, signal?: AbortSignal) =>
  dispatchPrint({ id: 'q', name, connection_type: 'usb', paper_width: '80mm' }, BYTES, signal, {
    ...THIS_MACHINE,
    ...system,
  });

describe('raw TCP', () => {
  // First, because a port at which another test has just printed would be tried again.
  it('tries each job at a printer that refuses, and does not wait for it', async () => {
    const refusing = await closedPort();
    const attempts = vi.spyOn(Socket.prototype, 'connect');
    const results = await Promise.all([1, 2, 3].map(() => printViaNetwork('127.0.0.1', refusing, BYTES)));
    expect(results.map(({ ok }) => ok)).toEqual([false, false, false]);
    expect(attempts).toHaveBeenCalledTimes(3);
    attempts.mockRestore();
  });

  it('delivers a large job whole, with a pause after each chunk', async () => {
    const printer = await startTcpPrinter();
    const data = Buffer.from(Array.from({ length: 20 * 4096 + 1 }, (_, at) => at % 251));
    const start = performance.now();
    expect(await printViaNetwork('127.0.0.1', printer.port, data)).toEqual({ ok: true });
    expect(performance.now() - start).toBeGreaterThan(180);
    expect((await printer.nextJob()).equals(data)).toBe(true);
  });

  it('sends one job at a time to each address, and none that was cancelled while it waited', async () => {
    const printer = await startTcpPrinter();
    const shutdown = new AbortController();
    const print = (text: string, host: string, signal?: AbortSignal) =>
      printViaNetwork(host, printer.port, Buffer.from(text), signal);
    const first = print('first', '127.0.0.1');
    const cancelled = print('cancelled', '127.0.0.1', shutdown.signal);
    const last = print('last', 'localhost');
    shutdown.abort();
    expect((await cancelled).detail).toBe('Print cancelled during shutdown');
    expect(await Promise.all([first, last])).toEqual([{ ok: true }, { ok: true }]);
    expect([await printer.nextJob(), await printer.nextJob()].map(String)).toEqual(['first', 'last']);
    expect(printer.jobs).toHaveLength(2);
  });

  it('goes on to the next job when a printer never closes its connection', async () => {
    const jobs: string[] = [];
    const port = await listenForTest(
      createServer({ allowHalfOpen: true }, (socket) => {
        // It keeps talking, so that its connection never counts as idle.
        const chatter = setInterval(() => socket.write('.'), 5);
        socket.on('error', () => {}).on('close', () => clearInterval(chatter));
        socket.on('data', (bytes) => jobs.push(String(bytes)));
      }),
    );
    const print = (text: string) =>
      printViaNetwork('127.0.0.1', port, Buffer.from(text), undefined, { idleTimeoutMs: 1000 });
    expect(await Promise.all([print('one'), print('two')])).toEqual([{ ok: true }, { ok: true }]);
    await expect.poll(() => jobs, { timeout: 10_000 }).toEqual(['one', 'two']);
  });

  it('waits for a printer that listens again only a while after each job', async () => {
    const papers: string[] = [];
    const server = createServer((socket) => {
      server.close();
      socket.on('data', (bytes) => papers.push(String(bytes)));
      socket.on('close', () => papers.length < 3 && setTimeout(() => server.listen(port, '127.0.0.1'), 300));
    });
    const port = await listenForTest(server);
    const shutdown = new AbortController();
    const print = (text: string, signal?: AbortSignal) =>
      printViaNetwork('127.0.0.1', port, Buffer.from(text), signal, { idleTimeoutMs: 1500 });
    const served = [print('bar'), print('grill'), print('terrace')];
    const cancelled = print('cancelled', shutdown.signal);
    expect(await Promise.all(served)).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
    setTimeout(() => shutdown.abort(), 200);
    expect((await cancelled).detail).toBe('Print cancelled during shutdown');
    server.listen(port, '127.0.0.1');
    expect(await print('next')).toEqual({ ok: true });
    expect((await print('late')).detail).toMatch(/^Network error: connect ECONNREFUSED/);
    expect(papers).toEqual(['bar', 'grill', 'terrace', 'next']);
  });

  it('waits also for one whose name has another address, at which nothing answers', async () => {
    let connections = 0;
    const server = createServer((socket) => {
      server.close();
      connections += 1;
      socket.resume().on('close', () => connections < 2 && setTimeout(() => server.listen(port, '127.0.0.1'), 100));
    });
    const port = await listenForTest(server);
    const addresses = ['fe80::1', '127.0.0.1'].map((address) => ({ address, family: isIP(address) }));
    const { lookup } = dns;
    // A server that begins to listen asks too, without options.
    const find = (name: string, options: object, answer?: (error: null, found: object[]) => void) =>
      answer ? answer(null, addresses) : lookup(name, options as never);
    const found = vi.spyOn(dns, 'lookup').mockImplementation(find as never);
    onTestFinished(() => found.mockRestore());
    const jobs = [1, 2].map(() => printViaNetwork('localhost', port, BYTES));
    expect(await Promise.all(jobs)).toEqual([{ ok: true }, { ok: true }]);
  });

  const droppings = [
    ['drop', (socket: Socket) => socket.destroy()],
    ['reset', (socket: Socket) => socket.resetAndDestroy()],
  ] as const;

  it.each(droppings)('loses nothing on a printer that lets the next in only to %s it, by any name', async (_, drop) => {
    const papers: string[] = [];
    let isBusy = false;
    const server = createServer((socket) => {
      socket.on('error', () => {});
      if (isBusy) return void setImmediate(drop, socket);
      isBusy = true;
      socket.on('data', (bytes) => papers.push(String(bytes)));
      return socket.on('close', () => setTimeout(() => (isBusy = false), 200));
    });
    const port = await listenForTest(server);
    const print = (host: string) => printViaNetwork(host, port, Buffer.from(host));
    const names = ['127.0.0.1', 'localhost'];
    expect(await Promise.all(names.map(print))).toEqual([{ ok: true }, { ok: true }]);
    await expect.poll(() => papers).toEqual(names);
  });

  it.each(droppings)('calls no job printed that a busy printer lets in only to %s it', async (_, drop) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      setImmediate(drop, socket);
    });
    const port = await listenForTest(server);
    const results = await Promise.all([1, 2, 3].map(() => printViaNetwork('127.0.0.1', port, BYTES)));
    expect(results.map(({ ok }) => ok)).toEqual([false, false, false]);
  });

  it('notices that a printer has dropped the job also when the register was too busy to see it at once', async () => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      setImmediate(() => {
        socket.destroy();
        for (const end = performance.now() + 100; performance.now() < end; );
      });
    });
    const port = await listenForTest(server);
    expect((await printViaNetwork('127.0.0.1', port, BYTES)).ok).toBe(false);
  });

  it('takes a print server that closes only its own side for no printer that drops the job', async () => {
    const papers: Promise<Buffer>[] = [];
    const server = createServer({ allowHalfOpen: true }, (socket) => void papers.push(buffer(socket.end())));
    const port = await listenForTest(server);
    const jobs = [Buffer.alloc(3 * 4096, 'x'), BYTES];
    const results = await Promise.all(jobs.map((data) => printViaNetwork('127.0.0.1', port, data)));
    expect(results).toEqual([{ ok: true }, { ok: true }]);
    expect(await Promise.all(papers)).toEqual(jobs);
  });

  it('tries a printer that is off once for all who wait for it, and keeps no other printer waiting', async () => {
    const off = await switchedOffPort();
    const idleTimeoutMs = 3000;
    const attempts = vi.spyOn(Socket.prototype, 'connect');
    const waiting = [1, 2, 3, 4].map(() => printViaNetwork('127.0.0.1', off, BYTES, undefined, { idleTimeoutMs }));
    const printer = await startTcpPrinter();
    expect(await Promise.race([...waiting, printViaNetwork('127.0.0.1', printer.port, BYTES)])).toEqual({ ok: true });
    for (const { detail } of await Promise.all(waiting))
      expect(detail).toBe(`Timed out connecting to 127.0.0.1:${off}`);
    expect(attempts.mock.calls.filter(([port]) => Number(port) === off)).toHaveLength(1);
    attempts.mockRestore();
  });

  it('gives up on a printer that stops reading', async () => {
    const port = await listenForTest(createServer({ pauseOnConnect: true }));
    const pacing = { chunkDelayMs: 0, idleTimeoutMs: 1000 };
    const { detail } = await printViaNetwork('127.0.0.1', port, Buffer.alloc(64 * 1024 * 1024), undefined, pacing);
    expect(detail).toBe(`Timed out writing to 127.0.0.1:${port}`);
  });

  it('stops in the middle of a job at a shutdown or a reset', async () => {
    const shutdown = new AbortController();
    const data = Buffer.alloc(4 * 1024 * 1024);
    const slow = await listenForTest(
      createServer((socket) => socket.on('error', () => {}).once('data', () => shutdown.abort())),
    );
    expect((await printViaNetwork('127.0.0.1', slow, data, shutdown.signal)).detail).toBe(
      'Print cancelled during shutdown',
    );
    const rude = await listenForTest(createServer((socket) => socket.once('data', () => socket.resetAndDestroy())));
    expect((await printViaNetwork('127.0.0.1', rude, data)).detail).toMatch(/^Network error: /);
    expect((await printViaNetwork('127.0.0.1', 70_000, data)).detail).toMatch(/^Network error: /);
  });
});

it('never gives lpstat a name that it would read as an option', async () => {
  const run = vi.fn<PrintSystem['run']>(async () => '');
  expect(await toQueue('-h evil', { platform: 'linux', run })).toEqual({ ok: true });
  expect(run.mock.calls.map(([program, args]) => [program, ...args.slice(0, 4)])).toEqual([
    ['lp', '-d', '-h evil', '-o', 'raw'],
  ]);
});

it('knows where a queue cannot be reached', async () => {
  expect(await toQueue('Bar', { platform: 'aix' })).toMatchObject({
    detail: 'Unsupported platform: aix',
    failureClass: 'unsupported',
  });
  vi.stubEnv('MAS_BUILD', '1');
  expect((await toQueue('Bar', { platform: 'linux' })).detail).toMatch(
    /^USB printers are not supported in the App Store build/,
  );
});

describe('the Windows spooler', () => {
  const INFO = 'MIREL_PRINTER_INFO={"Name":"Bar","PrinterStatus":3,"DriverName":" Generic "}\r\n';

  /** A real process in PowerShell's place, so that its failures are Node's own. */
  function windows(script: string, timeout?: number) {
    const seen = { path: '', script: '', payload: Buffer.alloc(0), mode: 0 };
    const run: PrintSystem['run'] = (_program, args, options) => {
      const path = options.env?.MIREL_PRINT_FILE ?? '';
      const sent = Buffer.from(args.at(-1) ?? '', 'base64').toString('utf16le');
      Object.assign(seen, { path, script: sent, payload: readFileSync(path), mode: statSync(path).mode & 0o777 });
      return THIS_MACHINE.run(process.execPath, ['-e', script, '--', ...args], {
        ...options,
        timeout: timeout ?? options.timeout,
      });
    };
    return { seen, print: (name = 'Bar') => toQueue(name, { platform: 'win32', run }) };
  }
  const writing = (stream: string, text: string) => `process.${stream}.write(${JSON.stringify(text)});`;

  it('passes name and bytes beside the script, in a private file that does not stay', async () => {
    const { seen, print } = windows(writing('stdout', `${INFO}MIREL_JOB_ID=41\r\n`));
    expect(await print("Bar'; rm")).toEqual({ ok: true, jobId: 41, driverName: 'Generic', printerStatus: 3 });
    expect(seen).toMatchObject({ payload: BYTES, mode: 0o600 });
    expect(seen.script).not.toContain('; rm');
    expect(Math.ceil((seen.script.length * 8) / 3)).toBeLessThan(32_000);
    expect(existsSync(seen.path)).toBe(false);
  });

  it.each([
    [
      `${writing('stdout', INFO)}${writing('stderr', "cannot open printer 'Bar' (Win32 error 1801)")}`,
      { failureClass: 'queue_unavailable', platformErrorCode: 1801, driverName: 'Generic' },
    ],
    [
      'console.error(process.env.MIREL_PRINT_FILE, "in", os.tmpdir());',
      { detail: '<payload file> in <temp directory>' },
    ],
    [writing('stderr', 'x'.repeat(401)), { detail: `${'x'.repeat(388)} [truncated]` }],
    ['console.error(process.argv.join(" "));', { detail: 'Windows print helper exited with code 1' }],
    ['process.kill(process.pid, "SIGKILL");', { detail: 'Windows print helper was terminated (SIGKILL)' }],
  ])('describes failure %#', async (script, expected) => {
    const { seen, print } = windows(`${script} process.exitCode = 1`);
    expect(await print()).toMatchObject({ ok: false, ...expected });
    expect([existsSync(seen.path), existsSync(dirname(seen.path))]).toEqual([false, true]);
  });

  it('tells a time-out from a helper that cannot start', async () => {
    expect(await windows('setInterval(() => {}, 1000)', 50).print()).toMatchObject({
      detail: 'Windows print command timed out',
      failureClass: 'timeout',
    });
    vi.stubEnv('PATH', '/nonexistent');
    expect((await toQueue('Bar', { platform: 'win32' })).detail).toBe('Could not start the Windows print helper');
  });
});

describe('local IPP', () => {
  const answer = (status: string, attributes = '') =>
    Buffer.from(`0200${status}00000001${attributes}03`.replaceAll(' ', ''), 'hex');
  const viaIpp = (port: number) => {
    vi.stubEnv('MAS_BUILD', '1');
    return toQueue('Bar Printer', {
      platform: 'darwin',
      printService: { socketPath: '/nonexistent', host: '127.0.0.1', port },
    });
  };

  it.each([
    [200, '0507', 'Printer "Bar Printer" is busy'],
    [200, '0401', 'IPP status 0x401'],
    [403, '0000', 'local CUPS returned HTTP 403 for /printers/Bar%20Printer'],
  ])('submits after a failed check, and reports HTTP %i with status %s', async (httpStatus, status, detail) => {
    const peer = await startHttpPeer((_request, res) => void res.writeHead(httpStatus).end(answer(status)));
    expect(await viaIpp(Number(new URL(peer.origin).port))).toMatchObject({ ok: false, detail });
    expect(peer.requests.map(({ body }) => body.readUInt16BE(2))).toEqual([0x0b, 0x02]);
  });

  it('gives up on a service that keeps refusing', async () => {
    expect(await viaIpp(await closedPort())).toMatchObject({ ok: false, failureClass: 'offline' });
  });

  it('reads further values, short values and foreign groups, and refuses a cut message', () => {
    const attributes =
      '04 44 0001 61 0001 78 44 0000 0001 79 21 0001 62 0002 0007 36 0001 63 0007 0002656e00017a 05 44 0001 64 0001 78';
    const message = answer('0000', attributes);
    expect(parseIppResponse(message).groups.map((group) => Object.fromEntries(group))).toEqual([
      { a: ['x', 'y'], b: [0], c: ['z'] },
    ]);
    for (const [length, part] of [
      [7, 'response header'],
      [11, 'attribute name length'],
      [14, 'attribute name'],
      [15, 'attribute value'],
    ] as const) {
      expect(() => parseIppResponse(message.subarray(0, length))).toThrow(new Error(`Truncated IPP ${part}`));
    }
  });
});

it.each([
  [undefined, 'unknown'],
  ['lp: No such file or directory', 'not_configured'],
  ['ENOENT: no such file or directory', 'unknown'],
  ['Network error: connect EHOSTUNREACH 10.0.0.9:9100', 'offline'],
  ['Network error: connect ETIMEDOUT 10.0.0.9:9100', 'unknown'],
  ['driver says offline', 'offline'],
  ['paper jam, timed out', 'needs_attention'],
  ['The queue is unavailable', 'queue_unavailable'],
  ['StartPagePrinter failed (Win32 error 6)', 'spooler_error'],
  ['bad driver', 'driver_error'],
  ['permission check timed out', 'permission_denied'],
  ['WritePrinter accepted 1 of 5 bytes', 'write_error'],
])('classes "%s" as %s', (detail, failureClass) => {
  expect(classifyPrintFailure(detail)).toBe(failureClass);
});

it.each([
  [
    '#< CLIXML\r\n<Objs><S S="Error">A &amp;lt; B_x000D__x000A_caf_x00E9_</S><S S="Error">At line:1</S></Objs>',
    'A &lt; B\ncafé',
  ],
  ['Printer busy\n#< CLIXML\r\n<Objs><Obj S="progress">\n</Obj></Objs>', 'Printer busy'],
])("reads PowerShell's error stream %#", (stream, text) => {
  expect(sanitizePowerShellStderr(stream)).toBe(text);
});
