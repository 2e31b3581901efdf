/**
 * The main window is shown only once the document that it holds has taken over the title bar. Documents are counted in
 * epochs and each registers a nonce, so that a report from before a reload cannot speak for the page after it.
 */
import { log } from '../../platform/log.ts';

/** A window without controls is better than an invisible one. */
const RENDERER_READINESS_FAILSAFE_MS = 10_000;
const UUID_V4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

let epoch = 0;
let documentNonce: string | undefined;
let mayBeShown = false;
let failSafe: NodeJS.Timeout | undefined;

export const getRendererReadinessEpoch = () => epoch;
export const getRendererDocumentNonce = () => documentNonce;

/** The current document has reported ready, or the fail-safe has given up waiting for it. */
export const mayShowDocument = () => mayBeShown;

export function beginRendererDocument(showAnyway: () => void): void {
  epoch += 1;
  documentNonce = undefined;
  mayBeShown = false;
  clearTimeout(failSafe);
  failSafe = setTimeout(() => {
    mayBeShown = true;
    log.error(
      `[Window] Renderer readiness FAIL-SAFE fired for epoch ${epoch}: the page never confirmed its window controls ` +
        '(get-status was refused or hung, or the document failed to mount them). Showing the window anyway.',
    );
    showAnyway();
  }, RENDERER_READINESS_FAILSAFE_MS);
}

export function isFullDocumentMainFrameNavigation(details: { isMainFrame: boolean; isSameDocument: boolean }): boolean {
  return details.isMainFrame && !details.isSameDocument;
}

export function registerRendererDocument(nonce: unknown): boolean {
  if (typeof nonce !== 'string' || !UUID_V4.test(nonce)) return false;
  documentNonce = nonce;
  return true;
}

export function markWindowRendererReady(reportedEpoch: unknown, reportedNonce: unknown): boolean {
  if (reportedEpoch !== epoch || documentNonce === undefined || reportedNonce !== documentNonce) return false;
  mayBeShown = true;
  clearTimeout(failSafe);
  return true;
}
