import { CLOUD_FLAGS, SWITCHED_OFF } from '../../db/settings/cloud-defaults.ts';
import { ensureCloudIdentity } from '../../db/settings/installation-identity.ts';
import { log } from '../../platform/log.ts';
import { setDiagnosticsConsent } from '../../shop/diagnostics/delivery.ts';
import { reloadCloudLink, stopCloudLink } from './activity.ts';
import { refreshRegistrationProfile } from './auto-registration.ts';
import { admitted, waitForBackgroundWork } from './background.ts';
import { waitForCloudNetworkIdle } from './network.ts';
import { isDeletionUnresolved, isDisabledByUser, isFlagOn, noteSettings } from './settings.ts';
import { assertNoDeletionRunning, link } from './state.ts';
import { type CloudStatus, getCloudStatus } from './status.ts';

let shutdownPromise: Promise<void> | undefined;

export function startCloudLink(): void {
  if (link.cloudDeletionInProgress) return;
  shutdownPromise = undefined;
  link.shutdownController = new AbortController();
  link.runtimeStarted = true;
  keepCloudServicesOff();
  if (!isDeletionUnresolved()) ensureCloudIdentity();
  reloadCloudLink();
  refreshRegistrationProfile();
}

/** Ends all work of the link and waits until it has let go of the database. Never rejects. */
export function shutdownCloudLink(): Promise<void> {
  if (!shutdownPromise) {
    link.shutdownController.abort();
    link.runtimeStarted = false;
    stopCloudLink();
    shutdownPromise = waitForBackgroundWork().then(waitForCloudNetworkIdle);
  }
  return shutdownPromise;
}

export function resumeAfterMaintenance(): void {
  if (link.runtimeStarted) reloadCloudLink();
}

/** The owner switches the cloud off. The admin service is told only that the diagnostics consent is withdrawn. */
export async function stopAllCloudServices(signal?: AbortSignal): Promise<CloudStatus> {
  assertNoDeletionRunning();
  await setDiagnosticsConsent(false, signal);
  return admitted(() => {
    noteSettings(SWITCHED_OFF);
    reloadCloudLink();
    return getCloudStatus();
  }, signal);
}

/** This edition does not use the cloud. A store that is off already keeps the consents that its owner has given since. */
function keepCloudServicesOff(): void {
  if (isDisabledByUser() && !CLOUD_FLAGS.some(isFlagOn)) return;
  noteSettings(SWITCHED_OFF);
  log.info('[CloudSync] Harbrin cloud services switched off: Pellic does not use them');
}
