/** The page's messages for information about the application and for the outside links. */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { readPostHogBootstrap } from '../../links/telemetry/analytics/bootstrap.ts';
import { getStatus as getWhatsAppStatus } from '../../links/whatsapp/state.ts';
import { host } from '../../platform/host.ts';
import { log, logFilePath } from '../../platform/log.ts';
import { isSafeWhatsAppShareUrl } from '../../rules/allowed-urls.ts';
import { errorMessage } from '../../rules/errors.ts';
import { sanitizeLogText } from '../../rules/whatsapp/log-text.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { type Channel, failure, SUCCESS, usingDatabase } from './channel.ts';
import { logTail } from './log-tail.ts';

/**
 * Each handler gets the page's arguments as one array. Those given by bare name, such as
 * `getAppInfo`, take no parameters and so ignore whatever the page sends.
 */
export const applicationChannels: readonly Channel[] = [
  ['whatsapp-get-status', () => usingDatabase(getWhatsAppStatus)],
  ['whatsapp-open-share', ([url]) => openWhatsAppShare(url)],
  ['get-app-info', getAppInfo],
  ['get-log-tail', getLogTail],
  ['report-renderer-error', countRendererError],
  ['get-posthog-bootstrap', getPostHogBootstrap],
];

async function openWhatsAppShare(url: unknown) {
  // The argument arrives as unknown, so its type is tested before the URL rule reads it. Nothing
  // reaches the system's browser unless both hold.
  if (typeof url !== 'string' || !isSafeWhatsAppShareUrl(url)) return failure('Invalid WhatsApp share URL');
  try {
    await host().openExternal(url);
    return SUCCESS;
  } catch (error) {
    // The error's own text goes to the log after sanitizing, while the page gets only a fixed
    // sentence.
    log.error('[IPC] WhatsApp share open failed:', sanitizeLogText(errorMessage(error)));
    return failure('Failed to open WhatsApp');
  }
}

function getAppInfo() {
  const { version, name } = host();
  const { platform, versions } = process;
  return { version, name, platform, shell: versions.electron, runtime: versions.node };
}

async function getLogTail() {
  try {
    // The whole file is read into memory before `logTail` cuts it down. A failed read becomes an
    // `error` result, not a rejected call.
    return logTail(await readFile(logFilePath() ?? '', 'utf8'), Date.now());
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

/** The page's own report may hold business data, so only the fact that an error happened is kept. */
function countRendererError() {
  // The id is made here, so each report gets a new one and nothing in it comes from the page.
  const correlation_id = randomUUID();
  captureOperationFailure({ capture_point: 'hb.desktop.renderer.exception', outcome: 'unknown', correlation_id });
  return SUCCESS;
}

function getPostHogBootstrap() {
  try {
    return readPostHogBootstrap();
  } catch {
    // Any failure to read the settings looks to the page like analytics being switched off.
    return { enabled: false };
  }
}
