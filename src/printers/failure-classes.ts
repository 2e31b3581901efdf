/** Reduces the free text of a failed print to the few facts that the diagnostics may record. */
import type { PRINT_FAILURE_CLASSES } from '../rules/diagnostics/fact-values.ts';
import { sanitizePowerShellStderr } from './windows/error-stream.ts';

export type PrintFailureClass = (typeof PRINT_FAILURE_CLASSES)[number];

const NETWORK_UNREACHABLE_RE = /\bconnect (?:econnrefused|ehostunreach|enetunreach)\b/;

/** A phrase, a pattern, or several phrases that must all occur. */
type Sign = string | RegExp | readonly string[];

/** The first class with a sign in the lower-cased text wins. */
const SIGNS: readonly (readonly [PrintFailureClass, ...Sign[]])[] = [
  ['not_configured', 'no printer configured', 'no windows printer configured', 'no default destination'],
  // With the "lp:" prefix, a missing file of our own is not mistaken for a missing queue.
  ['not_configured', 'lp: no such file or directory', 'printer or class does not exist', 'not found in macos printers'],
  ['offline', 'offline', 'disconnected', 'printer is not available', NETWORK_UNREACHABLE_RE],
  ['needs_attention', 'out of paper', 'paper jam', 'cover is open', 'needs attention', 'reported an error'],
  [
    'queue_unavailable',
    'not accepting',
    'queue is disabled',
    'disabled since',
    'cannot open printer',
    ['queue', 'unavailable'],
  ],
  ['spooler_error', 'spool', 'startdocprinter', 'startpageprinter'],
  ['driver_error', 'driver'],
  ['permission_denied', 'access denied', 'permission'],
  ['timeout', 'timed out', 'timeout'],
  ['write_error', 'writeprinter', ['accepted', 'of']],
  ['unsupported', 'not supported', 'unsupported'],
];

export function classifyPrintFailure(detail: string | undefined): PrintFailureClass {
  const text = sanitizePowerShellStderr(detail).toLowerCase();
  const shows = (sign: Sign) =>
    sign instanceof RegExp ? sign.test(text) : [sign].flat().every((phrase) => text.includes(phrase));
  return SIGNS.find(([, ...signs]) => signs.some(shows))?.[0] ?? 'unknown';
}

/** The number of "(Win32 error 1801)" and the like. */
export function extractPlatformErrorCode(detail = ''): number | undefined {
  const code = Number(/\berror\s+(\d+)\b/i.exec(detail)?.[1]);
  return Number.isSafeInteger(code) ? code : undefined;
}
