import type { BrowserWindow } from 'electron';
import { log } from '../../platform/log.ts';

/** Connection refused, name not resolved, internet disconnected, connection timed out. */
const TRANSIENT_LOAD_ERRORS = [-102, -105, -106, -118];
/** A cancelled load leaves the old document in place, and no error page. */
const LOAD_ABORTED = -3;
const MAX_LOAD_RETRIES = 10;
const BASE_RETRY_DELAY_MS = 250;
const MAX_RETRY_DELAY_MS = 2000;
const BACKOFF_FACTOR = 1.5;

export interface LoadFailure {
  errorCode: number;
  errorDescription: string;
  validatedURL: string;
}

interface LoadOutcomes {
  onFirstLoad(): void;
  /** Told once for each run of failures. */
  onRetryExhausted(failure: LoadFailure, retries: number): void;
}

/** The address cannot tell which windows these are: on the error page, `getURL()` gives the address that failed. */
const windowsOnErrorPage = new WeakSet<BrowserWindow>();

/** Whether the window holds the browser engine's own error page. */
export function isFailedWindowDocument(window: BrowserWindow): boolean {
  return windowsOnErrorPage.has(window);
}

function calculateRetryDelay(attempt: number): number {
  return Math.min(BASE_RETRY_DELAY_MS * BACKOFF_FACTOR ** attempt, MAX_RETRY_DELAY_MS);
}

/** Loads the page, and again whenever the listener could not be reached, for as long as the window lives. */
export function setupWindowLoadRetry(window: BrowserWindow, targetUrl: () => string, outcomes: LoadOutcomes): void {
  let retries = 0;
  let isExhausted = false;
  let hasLoaded = false;
  let timer: NodeJS.Timeout | undefined;

  function load(): void {
    // The rejection only repeats "did-fail-load".
    if (!window.isDestroyed()) window.loadURL(targetUrl()).catch(() => {});
  }

  window.webContents.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (isMainFrame === false) return;
    log.error('[Window] Failed to load:', errorCode, errorDescription, validatedURL);
    if (errorCode !== LOAD_ABORTED) windowsOnErrorPage.add(window);
    if (!TRANSIENT_LOAD_ERRORS.includes(errorCode) || isExhausted) return;
    clearTimeout(timer);
    if (retries < MAX_LOAD_RETRIES) {
      retries += 1;
      const delay = calculateRetryDelay(retries);
      log.info(`[Window] Retrying loadURL in ${delay}ms (attempt ${retries}/${MAX_LOAD_RETRIES})...`);
      timer = setTimeout(load, delay);
    } else {
      isExhausted = true;
      log.error(`[Window] Exhausted loadURL retries (${MAX_LOAD_RETRIES}) for ${validatedURL || targetUrl()}`);
      outcomes.onRetryExhausted({ errorCode, errorDescription, validatedURL }, retries);
    }
  });

  // Electron reports this only for a page that has arrived, never for the error page.
  window.webContents.on('did-navigate', () => windowsOnErrorPage.delete(window));

  window.webContents.on('did-finish-load', () => {
    // The error page finishes loading too, which is no success.
    if (isFailedWindowDocument(window)) return;
    retries = 0;
    isExhausted = false;
    clearTimeout(timer);
    if (!hasLoaded) outcomes.onFirstLoad();
    hasLoaded = true;
  });

  load();
}
