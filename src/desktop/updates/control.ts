/** Drives the self-update. Nothing is downloaded without the user's approval, and nothing installed on its own. */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { CancellationToken } from 'electron-updater';
import { runtime } from '../../app/runtime.ts';
import { envFlag, envText } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { isOfflineMode, onOfflineModeEnabled } from '../../platform/offline-mode.ts';
import { errorCode } from '../../rules/errors.ts';
import { isStoreBuild } from '../installation.ts';
import { requestRuntimeRelaunchOnce } from '../recovery/relaunch.ts';
import { sendToPage } from '../windows/current.ts';
import { createUpdateCheckTracker } from './check-tracker.ts';
import { readAutoUpdateCheckEnabled, readBetaChannelEnabled } from './preferences.ts';
import {
  configureAutoUpdaterChannel,
  createCancellationToken,
  linkUpdateCheckRequests,
  updateService,
} from './service.ts';
import {
  canStartUpdateDownload,
  classifyUpdateError,
  isAwaitingCheckResult,
  isInstallReady,
  isUpdateCheckInFlight,
  OFFLINE_MODE_STATUS,
  type UpdateProgress,
  type UpdateStatus,
} from './states.ts';

/**
 * Takes an update from check to approved download to staged, and reports each step to the page.
 * Requests pass through guards on the shared `progress` object, then call the updater, whose
 * events come back to the handlers registered in `setupAutoUpdater` and move `progress` on. The
 * check tracker decides whether an event about a check still counts, and the two tokens let
 * offline mode cancel what is running. The updater has to be configured before its first check.
 */
const STARTUP_CHECK_DELAY_MS = 5000;
const UNPACKED_DEV_MARKER = 'mirel-unpacked-dev.marker';

/**
 * The phase and the status are read together: "check" with "checking" means that a result is
 * awaited, while "download" blocks new checks whatever the status says.
 */
const progress: UpdateProgress = {
  storedUpdateStatus: { status: 'not-checked-yet' },
  updaterPhase: 'check',
  stagedUpdateReady: false,
};
/**
 * Evaluated when the cancelled check settles, not when the next one is asked for, so a deferred
 * check is dropped if offline mode is on by then.
 */
const updateCheckTracker = createUpdateCheckTracker(() => !isOfflineMode() && !isInstallReady(progress));
let updateCheckToken: CancellationToken | undefined;
let updateDownloadToken: CancellationToken | undefined;
let isSetUp = false;

/**
 * The same object under a read-only type, so importers see every change as it happens.
 */
export const updateProgress: Readonly<UpdateProgress> = progress;

/**
 * Skipping the optional network leaves the updater unconfigured here; a later manual check
 * configures it in `runCheck`.
 */
export function startUpdates(): void {
  if (isStoreBuild) {
    setUpdateStatus({ status: 'store-managed' });
  } else if (!envFlag('MIREL_E2E_SKIP_OPTIONAL_NETWORK')) {
    setupAutoUpdater();
    if (readAutoUpdateCheckEnabled()) setTimeout(checkForUpdates, STARTUP_CHECK_DELAY_MS);
    else log.info('[Update] Automatic update check disabled; waiting for a manual check');
  }
}

/** The outcome arrives as statuses. */
export function checkForUpdates(): void {
  if (isInstallReady(progress)) {
    log.info('[Update] Ignoring check while a staged update awaits installation');
  } else if (isUpdateCheckInFlight(progress)) {
    log.info('[Update] Ignoring check while another update operation is in progress');
  } else {
    const obstacle = findObstacleToChecking();
    // Set at once, even if the tracker makes the check wait, so that a second request in the
    // meantime is ignored as already in flight.
    setUpdateStatus(obstacle ?? { status: 'checking' });
    if (!obstacle) updateCheckTracker.beginCheck(runCheck);
  }
}

/**
 * Success means only that the download has begun; how it ends arrives as statuses.
 */
export function downloadUpdate() {
  if (isOfflineMode()) return { success: false, error: OFFLINE_MODE_STATUS.error };
  if (!canStartUpdateDownload(progress)) return { success: false, error: 'No update is waiting to be downloaded' };
  const { version } = progress.storedUpdateStatus;
  log.info(`[Update] User approved download of ${version ?? 'update'}`);
  // The phase has to change before the download starts, because progress events are dropped in any
  // other phase.
  progress.updaterPhase = 'download';
  setUpdateStatus({ status: 'downloading', percent: 0, version });
  updateDownloadToken = createCancellationToken();
  updateService()
    .downloadUpdate(updateDownloadToken)
    .catch((error) => log.error('[Update] Download failed:', error));
  return { success: true };
}

/** Switches the channel and checks again, because the old status does not apply to the new channel. */
export function followChannel(betaOptIn: boolean): void {
  // Before the setup there is nothing to switch: `setupAutoUpdater` will read the stored
  // preference itself, so that has to be written by then.
  if (isSetUp) configureAutoUpdaterChannel(betaOptIn);
  setUpdateStatus({ status: 'not-checked-yet' });
  checkForUpdates();
}

function setUpdateStatus(next: UpdateStatus): void {
  const { status } = progress.storedUpdateStatus;
  const reason = next.reason ? ` (${next.reason})` : '';
  // Going from 10 to 11 percent keeps the status "downloading", so it is sent to the page but not
  // logged as a change.
  if (next.status !== status) log.info(`[Update] Status change: ${status} -> ${next.status}${reason}`);
  progress.storedUpdateStatus = next;
  sendToPage('update-status', next);
}

/**
 * The first obstacle found becomes the status, and undefined means that the check may go ahead.
 * Offline mode outranks the others.
 */
function findObstacleToChecking(): UpdateStatus | undefined {
  if (isOfflineMode()) return OFFLINE_MODE_STATUS;
  if (process.platform === 'linux' && !envText('APPIMAGE')) {
    log.info('[Update] Linux non-AppImage install — updates managed by package manager');
    return { status: 'linux-managed' };
  }
  if (isStoreBuild) return { status: 'store-managed' };
  return isDevelopmentOrUnpackedArtifact() ? { status: 'dev-mode' } : probeUpdateConfiguration();
}

function isDevelopmentOrUnpackedArtifact(): boolean {
  return (
    process.defaultApp === true || !host().isPackaged || existsSync(join(host().resourcesDir, UNPACKED_DEV_MARKER))
  );
}

function probeUpdateConfiguration(): UpdateStatus | undefined {
  const path = join(host().resourcesDir, 'app-update.yml');
  try {
    statSync(path);
    return undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') {
      log.error('[Update] Packaged build is missing app-update.yml at', path);
      return { status: 'check-failed', reason: 'manifest-missing', error: `app-update.yml not found at ${path}` };
    }
    // Any other failure goes through the general rules: a plain EACCES, for instance, gives
    // "check-failed" with the reason "unknown".
    const failure = classifyUpdateError(error);
    log.error(`[Update] Update configuration probe classified as ${failure.status}/${failure.reason}:`, failure.error);
    return failure;
  }
}

async function runCheck(): Promise<void> {
  markChecking();
  const token = createCancellationToken();
  updateCheckToken = token;
  try {
    // The start-up may not have configured the updater, and by default it downloads without asking.
    setupAutoUpdater();
    await updateService().checkForUpdates();
  } catch (error) {
    // The error event has set the status.
    log.error('[Update] Check failed:', error);
  } finally {
    // A later check may have stored its own token by now, and clearing that would leave its
    // requests impossible to cancel.
    if (updateCheckToken === token) updateCheckToken = undefined;
  }
}

function markChecking(): void {
  progress.updaterPhase = 'check';
  setUpdateStatus({ status: 'checking' });
}

function setupAutoUpdater(): void {
  if (isSetUp) return;
  // A second pass would register every handler twice.
  isSetUp = true;
  const service = updateService();
  service.logger = log;
  configureAutoUpdaterChannel(readBetaChannelEnabled());
  service.autoDownload = false;
  // By default the updater would install a downloaded update when the application quits.
  service.autoInstallOnAppQuit = false;
  // Handed over as a function, because each check has a new token.
  linkUpdateCheckRequests(() => updateCheckToken);

  service.on('checking-for-update', () => {
    if (isOfflineMode() || !updateCheckTracker.canAcceptCheckEvent()) return;
    log.info('[Update] Checking for updates...');
    markChecking();
  });
  service.on('update-available', ({ version, releaseDate, releaseNotes }) => {
    if (!canAcceptUpdateCheckResult()) return;
    log.info('[Update] Update available, awaiting user approval to download:', version);
    setUpdateStatus({ status: 'available', version, releaseDate, releaseNotes });
  });
  service.on('update-not-available', () => {
    if (canAcceptUpdateCheckResult()) setUpdateStatus({ status: 'up-to-date' });
  });
  service.on('download-progress', ({ percent }) => {
    // A late progress event from a cancelled download would leave the status at "downloading" forever.
    if (progress.updaterPhase !== 'download') return;
    log.info(`[Update] Download progress: ${percent.toFixed(1)}%`);
    // Each status replaces the last one whole, so the version has to be carried over; the event
    // has only the progress.
    setUpdateStatus({ status: 'downloading', percent, version: progress.storedUpdateStatus.version });
  });
  service.on('update-downloaded', ({ version }) => {
    log.info('[Update] Download complete:', version);
    // From here on, checks and downloads are refused for the rest of the run.
    progress.stagedUpdateReady = true;
    progress.updaterPhase = 'check';
    setUpdateStatus({ status: 'ready-to-install', version });
  });
  service.on('error', onUpdaterError);
  onOfflineModeEnabled(suspendUpdaterForOfflineMode);
}

function canAcceptUpdateCheckResult(): boolean {
  return !isOfflineMode() && updateCheckTracker.canAcceptCheckEvent() && isAwaitingCheckResult(progress);
}

function onUpdaterError(error: unknown): void {
  // Classified before the phase is reset, because the phase decides the reason: a 404 gives
  // "download-failed" during a download but "manifest-missing" during a check.
  const failure = classifyUpdateError(error, progress.updaterPhase);
  progress.updaterPhase = 'check';
  log.error(`[Update] Updater error classified as ${failure.status}/${failure.reason}:`, failure.error);
  // Tested before the staged update, which is normally ready during an installation too; that
  // branch would only log, and nothing would start the application again.
  if (runtime.isInstallingUpdate) {
    log.error('[Update] Installation failed after shutdown; relaunching the current version');
    requestRuntimeRelaunchOnce('update-install-failed');
  } else if (isInstallReady(progress)) {
    log.info('[Update] Preserving ready-to-install status while staged update awaits installation');
  } else if (isOfflineMode()) {
    setUpdateStatus(OFFLINE_MODE_STATUS);
  } else if (updateCheckTracker.canAcceptCheckEvent()) {
    setUpdateStatus(failure);
  }
}

/**
 * Only a running check or download is stopped. In any other state, such as "ready-to-install", the
 * early return keeps the status as it is.
 */
function suspendUpdaterForOfflineMode(): void {
  if (isAwaitingCheckResult(progress)) {
    updateCheckToken?.cancel();
    updateCheckTracker.invalidateActiveCheck();
  } else if (progress.updaterPhase === 'download' && progress.storedUpdateStatus.status === 'downloading') {
    updateDownloadToken?.cancel();
    updateDownloadToken = undefined;
  } else {
    return;
  }
  progress.updaterPhase = 'check';
  setUpdateStatus(OFFLINE_MODE_STATUS);
}
