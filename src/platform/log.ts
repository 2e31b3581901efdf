import { join } from 'node:path';
import logger from 'electron-log/node.js';

const MAX_LOG_FILE_BYTES = 1024 * 1024;

logger.transports.console.level = 'debug';
logger.transports.console.format = '{text}';
logger.transports.file.level = false;

type Write = (message: string, ...details: unknown[]) => void;

/** Lines begin with a component tag such as "[DB]". `debug` reaches the console only. Never log a secret. */
export const log: Readonly<Record<'debug' | 'info' | 'warn' | 'error', Write>> = logger;

/** Starts the rotating log file, which keeps one archived copy. */
export function startLogFile(folder: string): void {
  logger.transports.file.resolvePathFn = () => join(folder, 'main.log');
  logger.transports.file.maxSize = MAX_LOG_FILE_BYTES;
  logger.transports.file.level = 'info';
}

export function logFilePath(): string | null {
  return logger.transports.file.level === false ? null : logger.transports.file.getFile().path;
}
