/** The parts of the operating system's printing that the transports and the detection use. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { envFlag } from '../platform/environment.ts';
import { host } from '../platform/host.ts';
import { LOCAL_CUPS, type PrintService } from './ipp/client.ts';

const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;

/** Makes the CUPS commands answer in English. Unlike other programs, they read `LC_MESSAGES` before `LC_ALL`. */
export const CUPS_IN_ENGLISH = { LC_ALL: 'C', LC_MESSAGES: 'C' };

export interface CommandOptions {
  timeout: number;
  signal?: AbortSignal;
  /** Added to the process's own environment. */
  env?: Record<string, string>;
}

export interface PrintSystem {
  readonly platform: string;
  /** Gives the standard output. Rejects as `execFile` does, with `stdout` and `stderr` on the error. */
  run(program: string, args: readonly string[], options: CommandOptions): Promise<string>;
  readonly usbDevicesDir: string;
  readonly printService: PrintService;
}

export const THIS_MACHINE: PrintSystem = {
  platform: process.platform,
  async run(program, args, { env, ...limits }) {
    const options = { ...limits, env: { ...process.env, ...env }, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    return (await promisify(execFile)(program, args, options)).stdout;
  },
  usbDevicesDir: '/sys/bus/usb/devices',
  printService: LOCAL_CUPS,
};

/** The Mac App Store build, whose sandbox lets it start no print command. */
export function isMasRuntime(): boolean {
  return envFlag('MAS_BUILD') || host().isMacAppStoreBuild;
}
