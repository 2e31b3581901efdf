import { envText } from '../../platform/environment.ts';
import { log } from '../../platform/log.ts';
import { sanitizeLogText } from '../../rules/whatsapp/log-text.ts';
import { Outage } from '../outage.ts';
import type { ClientLogger } from './client.ts';

type Level = keyof typeof log;

const LEVEL_WEIGHTS = { debug: 10, info: 20, warn: 30, error: 40 } as const;

/** From a close of the connection until it is open again. */
export const outage = new Outage();

/** Phone numbers go into the details only through `maskPhone`, and free text only through `sanitizeLogText`. */
export function logWhatsApp(level: Level, event: string, details: object = {}): void {
  log[level](`[WhatsApp] ${JSON.stringify({ event, ...details })}`);
}

export function logFailure(level: Level, event: string, error: unknown, details: object = {}): void {
  logWhatsApp(level, event, { ...details, error: sanitizeLogText(error) });
}

/** For a step of connecting that succeeds. */
export function logStep(event: string, details?: object): void {
  logWhatsApp(outage.isRepeating ? 'debug' : 'info', event, details);
}

/** The library's structured context holds keys and numbers, so only its message is ever written. */
export function makeClientLibraryLogger(): ClientLogger {
  const threshold = envText('MIREL_WHATSAPP_LOG_LEVEL') === 'debug' ? 'debug' : 'warn';
  const at = (level: Level) => (_context: unknown, message?: unknown) => {
    if (LEVEL_WEIGHTS[level] < LEVEL_WEIGHTS[threshold]) return;
    const detail = typeof message === 'string' ? sanitizeLogText(message) : null;
    logWhatsApp(outage.isRepeating ? 'debug' : level, 'client_library_log', { level, detail });
  };
  const logger: ClientLogger = {
    level: threshold,
    child: () => logger,
    trace: at('debug'),
    debug: at('debug'),
    info: at('info'),
    warn: at('warn'),
    error: at('error'),
    fatal: at('error'),
  };
  return logger;
}
