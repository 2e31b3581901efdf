/** How a script is passed to Windows PowerShell 5.1, and how its failure is described. */
import { fieldsOf, trimmedText } from '../../rules/fields.ts';
import { sanitizePowerShellStderr } from './error-stream.ts';

const WINDOWS_PRINT_DETAIL_MAX_LENGTH = 400;
const WINDOWS_PRINT_TRUNCATION_SUFFIX = ' [truncated]';
const WINDOWS_PRINT_COMMAND_EVIDENCE = /Command failed:|-EncodedCommand/i;

/** Redirected output would otherwise come in the console's OEM code page, with progress records among the errors. */
const UTF8_PRELUDE = `$ProgressPreference = 'SilentlyContinue'
try {
  $utf8 = New-Object System.Text.UTF8Encoding($false)
  $outWriter = New-Object System.IO.StreamWriter([Console]::OpenStandardOutput(), $utf8)
  $errorWriter = New-Object System.IO.StreamWriter([Console]::OpenStandardError(), $utf8)
  $outWriter.AutoFlush = $true
  $errorWriter.AutoFlush = $true
  [Console]::SetOut($outWriter)
  [Console]::SetError($errorWriter)
  [Console]::OutputEncoding = $utf8
} catch {}
`;

/** An encoded command is not subject to the execution policy, and needs no quoting. */
export function windowsPowerShellCommandArgs(script: string): string[] {
  const command = Buffer.from(UTF8_PRELUDE + script, 'utf16le').toString('base64');
  return ['-NoProfile', '-NonInteractive', '-EncodedCommand', command];
}

/** A script in which any error ends the process with status 1 and its message on the error stream. */
export function failingLoudly(body: string): string {
  return `$ErrorActionPreference = 'Stop'
try {
${body}
  exit 0
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  [Console]::Error.Flush()
  exit 1
}
`;
}

/** Never the error's own message, which holds the whole command line. */
export function describePowerShellFailure(error: unknown): string {
  const said = sanitizePowerShellStderr(trimmedText(fieldsOf(error).stderr));
  return said && !WINDOWS_PRINT_COMMAND_EVIDENCE.test(said) ? said : describeWindowsPrintProcessFailure(error);
}

function describeWindowsPrintProcessFailure(error: unknown): string {
  const { name, killed, code, signal } = fieldsOf(error);
  if (name === 'AbortError') return 'Windows print command was cancelled';
  if (killed === true) return 'Windows print command timed out';
  if (typeof code === 'string') return 'Could not start the Windows print helper';
  if (typeof signal === 'string') return `Windows print helper was terminated (${signal})`;
  return typeof code === 'number' ? `Windows print helper exited with code ${code}` : 'Windows raw print failed';
}

export function capWindowsPrintDetail(detail: string): string {
  if (detail.length <= WINDOWS_PRINT_DETAIL_MAX_LENGTH) return detail;
  const kept = detail.slice(0, WINDOWS_PRINT_DETAIL_MAX_LENGTH - WINDOWS_PRINT_TRUNCATION_SUFFIX.length);
  return kept.trimEnd() + WINDOWS_PRINT_TRUNCATION_SUFFIX;
}
