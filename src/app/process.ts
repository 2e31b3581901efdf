import { writeFileSync } from 'node:fs';
import { dirname, sep } from 'node:path';
import { isDatabaseOpen } from '../db/connection.ts';
import { envText } from '../platform/environment.ts';
import { host } from '../platform/host.ts';
import { log, logFilePath, startLogFile } from '../platform/log.ts';
import { errorCode } from '../rules/errors.ts';
import { fieldsOf, toText } from '../rules/fields.ts';
import { captureOperationFailure } from '../shop/diagnostics/capture.ts';
import { emit } from '../shop/events.ts';
import { STARTUP_OVERTAKEN, startRegister, stopRegister } from './register.ts';
import { runtime } from './runtime.ts';
import { isShutdownRequested, runCleanup } from './shutdown.ts';
import { explainStartupFailure } from './startup-failure.ts';

const ESCAPED_ERRORS = [
  ['uncaughtException', '[Mirel] Uncaught exception:', 'hb.desktop.main.uncaught'],
  ['unhandledRejection', '[Mirel] Unhandled rejection:', 'hb.desktop.main.unhandled_rejection'],
] as const;

let leaving: Promise<void> | undefined;

/** Makes this process the register of its data folder. False when another one already is; the caller then exits. */
export function claimProcess(logFolder: string): boolean {
  startLogFile(logFolder);
  log.debug('[Log] Log files location:', dirname(logFilePath() ?? '') + sep);
  if (!host().acquireInstanceLock()) {
    log.debug('[Lock] Another instance is already running. Quitting.');
    return false;
  }
  writePidFile();
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => void exitAfterCleanup('signal'));
  surviveEscapedErrors();
  return true;
}

/** Starts the register. When that fails, says so, shuts down what was started and ends the process. */
export async function initialize(): Promise<void> {
  try {
    await startRegister();
  } catch (error) {
    if (error !== STARTUP_OVERTAKEN) await failStartup(error);
  } finally {
    if (isShutdownRequested()) runtime.state = 'stopping';
  }
}

/** Shuts down and ends the process. A second signal or quit joins the first; it does not hurry it. */
export function exitAfterCleanup(cause: 'quit' | 'signal', afterCleanup?: () => void): Promise<void> {
  leaving ??= stopRegister().then(
    () => {
      afterCleanup?.();
      exit(runtime.startupFailure ? 1 : 0);
    },
    (error) => {
      log.debug(`[Mirel] Cleanup failed before ${cause}:`, error);
      exit(1);
    },
  );
  return leaving;
}

async function failStartup(error: unknown): Promise<void> {
  runtime.state = 'failed';
  const explanation = explainStartupFailure(error);
  log.error('[Lifecycle] Runtime initialization failed:', explanation ?? error);
  if (!explanation) log.debug('[Mirel] Initialization error:', error);
  if (!isCancellation(error)) runtime.startupFailure = true;

  if (isShutdownRequested()) {
    // Whoever requested the shutdown ends the process.
    await runCleanup().catch((cause) => log.debug('[Mirel] Cleanup after interrupted initialization failed:', cause));
    return;
  }

  host().showErrorBox('Initialization Error', `Failed to start Mirel: ${explanation ?? toText(error)}`);
  try {
    // Without the error's text, which may hold business data.
    if (isDatabaseOpen())
      captureOperationFailure({ capture_point: 'hb.desktop.startup.failure', outcome: 'not_applied' });
  } catch (cause) {
    log.debug('[Mirel] Failed to capture startup failure:', cause);
  }
  runtime.isQuitting = true;
  await runCleanup().catch((cause) => log.debug('[Mirel] Cleanup after initialization failure failed:', cause));
  exit(1);
}

function isCancellation(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'ERR_SHUTDOWN_ABORTED' || code === 'ABORT_ERR' || fieldsOf(error).name === 'AbortError';
}

function exit(code: number): void {
  if (runtime.isInstallingUpdate) return;
  if (runtime.shell) runtime.shell.exit(code);
  else process.exit(code);
}

/** An uncaught error in one feature must not stop the register. */
function surviveEscapedErrors(): void {
  for (const [origin, line, capture_point] of ESCAPED_ERRORS) {
    process.on(origin, (error: unknown) => {
      log.error(line, error);
      if (runtime.isQuitting || isShutdownRequested()) return;
      captureOperationFailure({ capture_point, outcome: 'unknown' });
      emit('errorEscaped', { origin, error });
    });
  }
  // Once the terminal or pipe is closed, each log line would fail and log its own failure, in an endless loop.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

function writePidFile(): void {
  const path = envText('MIREL_E2E_PID_FILE');
  if (!path || envText('NODE_ENV') !== 'test') return;
  try {
    writeFileSync(path, String(process.pid));
  } catch (error) {
    log.error('[Process] Could not write the process id file:', error);
  }
}
