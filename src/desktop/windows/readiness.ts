/**
 * The main window is shown only once its document has taken over the title bar. Documents are counted in epochs and
 * each registers a nonce, so that a report sent before a reload does not count for the reloaded page.
 */
import { log } from '../../platform/log.ts';
import { isUuidV4 } from '../../rules/uuid.ts';

/** A window without controls is better than an invisible one. */
const RENDERER_READINESS_FAILSAFE_MS = 10_000;

let epoch = 0;
let documentNonce: string | undefined;
let isReady = false;
let isFailSafeShown = false;
let showAnyway: (() => void) | undefined;
let failSafe: NodeJS.Timeout | undefined;

export const getRendererReadinessEpoch = () => epoch;
export const getRendererDocumentNonce = () => documentNonce;
export const isWindowRendererReady = () => isReady;
export const isRendererReadinessFailSafeShown = () => isFailSafeShown;

/** Sets the function that the fail-safe calls when it stops waiting for a document. */
export function initWindowReadiness(show: () => void): void {
  showAnyway = show;
}

export function beginRendererDocument(): void {
  epoch += 1;
  documentNonce = undefined;
  isReady = false;
  isFailSafeShown = false;
  clearTimeout(failSafe);
  failSafe = setTimeout(() => {
    isFailSafeShown = true;
    log.error(
      `[Window] Renderer readiness FAIL-SAFE fired for epoch ${epoch}: the page never confirmed its window controls ` +
        '(get-status was refused or hung, or the document failed to mount them). Showing the window anyway.',
    );
    showAnyway?.();
  }, RENDERER_READINESS_FAILSAFE_MS);
}

export function isFullDocumentMainFrameNavigation(details: { isMainFrame: boolean; isSameDocument: boolean }): boolean {
  return details.isMainFrame && !details.isSameDocument;
}

export function registerRendererDocument(nonce: unknown): boolean {
  if (!isUuidV4(nonce)) return false;
  documentNonce = nonce;
  return true;
}

export function markWindowRendererReady(reportedEpoch: unknown, reportedNonce: unknown): boolean {
  if (reportedEpoch !== epoch || documentNonce === undefined || reportedNonce !== documentNonce) return false;
  isReady = true;
  clearTimeout(failSafe);
  return true;
}
