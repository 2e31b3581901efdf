import type { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { format } from 'node:util';
import logger from 'electron-log/node.js';

const MAX_LOG_FILE_BYTES = 1024 * 1024;

logger.transports.console.level = 'debug';
logger.transports.console.format = '{text}';
logger.transports.file.level = false;
// Without a name the logger looks for a package.json above the working folder, and throws when there is none.
logger.transports.file.setAppName('mirel');

type Write = (message: string, ...details: unknown[]) => void;

/** Lines begin with a component tag such as "[DB]". `debug` reaches the console only. Never log a secret. */
export const log: Readonly<Record<'debug' | 'info' | 'warn' | 'error', Write>> = logger;

/** Starts the rotating log file, which keeps one archived copy. */
export function startLogFile(folder: string): void {
  logger.transports.file.resolvePathFn = () => join(folder, 'main.log');
  logger.transports.file.maxSize = MAX_LOG_FILE_BYTES;
  logger.transports.file.level = 'info';
  // The logger's own listener prints a stack for every line that is lost, which on a full disk buries all other output.
  const file = logger.transports.file.getFile() as unknown as EventEmitter;
  file.removeAllListeners('error').on('error', () => {});
  file.once('error', (error: Error) => log.debug(`[Log] ${error.message}`));
}

/** For a process without a log of its own: hands over its warnings and errors, and drops the other lines. */
export function divertLog(write: (level: 'warn' | 'error', text: string) => void): void {
  logger.transports.console.writeFn = ({ message: { level, data } }) => {
    if (level === 'warn' || level === 'error') write(level, format(...data));
  };
}

/**
 * A click into the window of a Windows console stops all output to it until a key is pressed, and with the next line the
 * whole register. So that it cannot, the log goes on in its file alone.
 */
export function leaveWindowsConsole(): void {
  const path = logFilePath();
  const isConsole = process.platform === 'win32' && [process.stdout, process.stderr].some(({ isTTY }) => isTTY);
  if (!isConsole || !path) return;
  log.info(`[Log] From here on, the log is only in ${path}`);
  // Not by its level, which the logger ignores when it reports a full log file that it cannot rename. That report would
  // then be written to the same file, fail in the same way, and so on without end.
  logger.transports.console.writeFn = () => {};
  // Packages write their warnings straight to the console. What the user has asked to see there goes to the other stream.
  process.stderr.write = (text) => {
    log.warn(String(text).trimEnd());
    return true;
  };
}

export function logFilePath(): string | null {
  return logger.transports.file.level === false ? null : logger.transports.file.getFile().path;
}
