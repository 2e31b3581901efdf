/*
 * Answers the page's requests about updates: the stored status, a check, a download, two saved
 * preferences and the restart that installs. Preference reads and writes go through the database
 * admission, and a write that throws comes back as a failure result. The channel change and the
 * install both consult the shared `updateProgress` first and refuse when its state does not fit.
 * Channel changes also pass through a queue, while the install sets the quitting flags, runs the
 * cleanup and then hands over to the installer.
 */
import { runtime } from '../../app/runtime.ts';
import { runCleanup } from '../../app/shutdown.ts';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { authorizeMasterPin } from '../../shop/identity/master-pin.ts';
import { requestRuntimeRelaunchOnce } from '../recovery/relaunch.ts';
import { checkForUpdates, downloadUpdate, followChannel, updateProgress } from '../updates/control.ts';
import {
  readAutoUpdateCheckEnabled,
  readBetaChannelEnabled,
  writeAutoUpdateCheckEnabled,
  writeBetaChannelEnabled,
} from '../updates/preferences.ts';
import { updateService } from '../updates/service.ts';
import { isInstallReady, isUpdateCheckInFlight, toIpcUpdateStatus } from '../updates/states.ts';
import { type Channel, failure, SUCCESS, UNAUTHORIZED_WRITE } from './channel.ts';

const NOT_A_BOOLEAN = failure('enabled must be a boolean');

/**
 * Settles once the last queued channel change has finished. It starts resolved, so the first
 * change has nothing to wait for.
 */
let betaChannelTransitionTail: Promise<unknown> = Promise.resolve();

export const updateChannels: readonly Channel[] = [
  ['get-update-status', () => toIpcUpdateStatus(updateProgress.storedUpdateStatus, host().version)],
  ['check-for-updates', checkForUpdates],
  ['download-update', downloadUpdate],
  ['updates:get-auto-check', () => withDatabaseRequest(readAutoUpdateCheckEnabled)],
  ['updates:set-auto-check', ([enabled]) => setAutoCheck(enabled), UNAUTHORIZED_WRITE],
  ['updates:get-beta-channel', () => withDatabaseRequest(readBetaChannelEnabled)],
  ['updates:set-beta-channel', ([enabled]) => setBetaChannel(enabled), UNAUTHORIZED_WRITE],
  ['restart-and-install', ([pin]) => restartAndInstall(pin), UNAUTHORIZED_WRITE],
];

function setAutoCheck(enabled: unknown) {
  if (typeof enabled !== 'boolean') return NOT_A_BOOLEAN;
  // The write is caught inside the callback, so a failed save reaches the page as a failure
  // result. A rejection of the database request itself passes on to the caller.
  return withDatabaseRequest(() => {
    try {
      writeAutoUpdateCheckEnabled(enabled);
    } catch (error) {
      log.error('[Update] Failed to persist automatic update preference:', error);
      return failure('Could not save the automatic update preference');
    }
    log.info(`[Update] Automatic update checks ${enabled ? 'enabled' : 'disabled'} by user`);
    return SUCCESS;
  });
}

function setBetaChannel(enabled: unknown) {
  if (typeof enabled !== 'boolean') return NOT_A_BOOLEAN;
  // The database request is opened only when the change's turn comes, and the checks in
  // `changeChannel` run then too. If true and false are sent in quick succession, the second is
  // judged by the state the first has left.
  return enqueueBetaChannelTransition(() => withDatabaseRequest(() => changeChannel(enabled)));
}

/** Changes run one after another, so that each sees the check that the one before it started. */
function enqueueBetaChannelTransition<T>(change: () => Promise<T>): Promise<T> {
  const transition = betaChannelTransitionTail.then(change);
  // The tail keeps a copy whose rejection is swallowed, or one failed change would reject every
  // later one without running it. The caller gets the uncaught promise and still sees the error.
  betaChannelTransitionTail = transition.catch(() => {});
  return transition;
}

function changeChannel(enabled: boolean) {
  if (isInstallReady(updateProgress)) {
    return failure('A downloaded update is waiting to be installed — install it before switching channels');
  }
  if (isUpdateCheckInFlight(updateProgress)) {
    return failure('An update check or download is in progress — try again once it finishes');
  }
  try {
    // The preference is saved before the updater follows it. If the write throws, the updater
    // stays on the old channel and agrees with what is stored.
    writeBetaChannelEnabled(enabled);
  } catch (error) {
    log.error('[Update] Failed to persist beta-channel preference:', error);
    return failure('Could not save the channel preference');
  }
  log.info(`[Update] Beta channel ${enabled ? 'enabled' : 'disabled'} by user`);
  followChannel(enabled);
  return SUCCESS;
}

/** The installer starts only after the shutdown has run and closed the database. */
async function restartAndInstall(pin: unknown) {
  if (!isInstallReady(updateProgress)) {
    log.warn('[Update] Ignoring install request before an update is downloaded');
    return failure('No downloaded update is ready to install.');
  }
  const check = authorizeMasterPin(pin, 'ipc:restart-and-install');
  if (!check.ok) {
    log.warn(`[Update] Restart-to-install denied by Master PIN gate: ${check.error}`);
    return failure(check.error);
  }

  // These are set before the first await, so that whatever runs during the cleanup already sees a
  // process on its way out: activation is ignored, and a page can no longer hold its window open.
  runtime.isInstallingUpdate = true;
  runtime.isQuitting = true;
  runtime.state = 'stopping';
  log.info('[Lifecycle] Runtime is stopping');
  await runCleanup().catch((error) => {
    log.error('[Update] Pre-install cleanup failed (proceeding with install):', error);
  });
  try {
    updateService().quitAndInstall(false, true);
    return SUCCESS;
  } catch (error) {
    log.error('[Update] quitAndInstall failed:', error);
    // The cleanup has already run and the state is `stopping`, so this process cannot return to
    // work. A relaunch is requested, and the page still receives the error.
    requestRuntimeRelaunchOnce('update-install-failed');
    return failure(errorMessage(error));
  }
}
