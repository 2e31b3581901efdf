/*
 * Answers the page's questions about the services, its window and the theme, and carries out the
 * window actions it asks for. Several handlers use the second argument, the window, so they act on
 * that one and not on a fixed window. `get-status` also hands out the readiness epoch, and the
 * main window is shown through `window-ready` only once a report with an epoch and a nonce has
 * been accepted.
 */
import type { BrowserWindow } from 'electron';
import { getRuntimeServices } from '../../app/runtime.ts';
import { getServerPort } from '../../platform/ports.ts';
import { type Fields, fieldsOf } from '../../rules/fields.ts';
import { serviceState } from '../recovery/condition.ts';
import { windowState } from '../windows/current.ts';
import { getKdsInfo, openKdsWindow } from '../windows/kitchen-window.ts';
import { showMainWindow } from '../windows/main-window.ts';
import { getRendererDocumentNonce, getRendererReadinessEpoch, markWindowRendererReady } from '../windows/readiness.ts';
import {
  applyTitleBarOverlayTheme,
  applyWindowControlAction,
  resolveTitleBarOverlayColors,
  themeName,
  windowStateOf,
} from '../windows/title-bar.ts';
import { type Channel, failure, SUCCESS, UNAUTHORIZED_WRITE } from './channel.ts';

export const windowChannels: readonly Channel[] = [
  ['get-status', getStatus],
  ['window-ready', ([report]) => acceptReadiness(fieldsOf(report))],
  ['window-action', ([action], window) => applyWindowControlAction(window, action)],
  ['get-window-state', (_args, window) => windowStateOf(window)],
  ['set-theme-effective', ([isDark], window) => setEffectiveTheme(window, isDark), UNAUTHORIZED_WRITE],
  ['get-kds-info', getKdsInfo],
  ['open-kds-window', openKdsWindow],
];

function getStatus() {
  const { main, kds, serverApp } = getRuntimeServices();
  const { heapUsed, heapTotal, rss } = process.memoryUsage();
  // Rounds to whole units of 1024 × 1024 bytes: 157,286,400 bytes become 150, and less than half a
  // unit becomes 0.
  const megabytes = (bytes: number) => Math.round(bytes / 1024 / 1024);
  // With no nonce, the spread below adds nothing, so the field is absent from the answer instead
  // of being empty.
  const nonce = getRendererDocumentNonce();
  return {
    server: serviceState(main),
    kdsServer: serviceState(kds),
    serverApp: serviceState(serverApp),
    memory: { heapUsed: megabytes(heapUsed), heapTotal: megabytes(heapTotal), rss: megabytes(rss) },
    uptime: process.uptime(),
    port: getServerPort(),
    titleBarMode: windowState.resolvedTitleBarMode,
    titleBarEpoch: getRendererReadinessEpoch(),
    ...(nonce && { titleBarDocumentNonce: nonce }),
    effectiveTheme: themeName(windowState.currentEffectiveIsDark),
  };
}

function acceptReadiness({ epoch, documentNonce }: Fields) {
  // The check comes before the window is shown, so a report that is refused leaves the window as
  // it was.
  if (!markWindowRendererReady(epoch, documentNonce)) return failure('Stale or invalid readiness report');
  showMainWindow();
  return SUCCESS;
}

function setEffectiveTheme(window: BrowserWindow, isDark: unknown) {
  if (typeof isDark !== 'boolean') return failure('isDark must be boolean');
  // Kept in the shared window state, from which `get-status` later reports `effectiveTheme`. The
  // title bar and the window background then take their colours from the same flag.
  windowState.currentEffectiveIsDark = isDark;
  applyTitleBarOverlayTheme(window, isDark, process.platform);
  window.setBackgroundColor(resolveTitleBarOverlayColors(isDark).color);
  return SUCCESS;
}
