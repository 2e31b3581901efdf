/*
 * Connects the cloud link to the rest of the program. The provide calls hand cloud functions to
 * seams declared elsewhere; the listeners then turn shop events and database maintenance into
 * cloud work. Order changes are recorded, while a finished setup, a saved profile, a new owner
 * email or an offline switch reloads the link, refreshes the registration profile or does both.
 */
import {
  registerDatabaseMaintenanceEndListener,
  registerDatabaseMaintenanceStartListener,
} from '../../db/maintenance/admission.ts';
import { reloadCloudLink, stopCloudLink } from '../../links/cloud/activity.ts';
import { refreshRegistrationProfile } from '../../links/cloud/auto-registration.ts';
import { linkRestart } from '../../links/cloud/heartbeat.ts';
import { recordOrderChanged } from '../../links/cloud/order-events.ts';
import { cloudRecovery } from '../../links/cloud/recovery.ts';
import { resumeAfterMaintenance } from '../../links/cloud/service.ts';
import { loadSettings } from '../../links/cloud/settings.ts';
import { signedFetch } from '../../links/cloud/signed-request.ts';
import { link } from '../../links/cloud/state.ts';
import { log } from '../../platform/log.ts';
import { cloudLink } from '../../shop/diagnostics/links.ts';
import { on } from '../../shop/events.ts';
import { emailRecoveryLink } from '../../shop/identity/email-recovery.ts';

export function wireCloud(): void {
  linkRestart.provide(reloadCloudLink);
  emailRecoveryLink.provide(cloudRecovery);
  cloudLink.provide({
    // Wrapped so that the argument is fixed to false, whatever the caller passes.
    loadSettings: () => loadSettings(false),
    // A function and not a value, because the flag has to be read at each call and not once at
    // wiring.
    isDeletionInProgress: () => link.cloudDeletionInProgress,
    signedFetch,
  });

  // An event that carries no change records nothing.
  on('orderChanged', ({ orderId, change }) => change && recordOrderChanged(orderId, change));
  on('storeProfileSaved', refreshRegistrationProfile);
  on('ownerEmailChanged', refreshRegistrationProfile);
  on('setupCompleted', () => {
    // Each step gets its own attempt, so a reload that throws does not keep the profile refresh
    // from running.
    attempt(reloadCloudLink, '[Auth] Cloud settings reload deferred after setup:');
    attempt(refreshRegistrationProfile, '[Auth] Cloud registration profile refresh deferred after setup:');
  });
  // In offline mode these two start nothing. Open requests are aborted by the offline-mode signal.
  on('offlineModeSwitched', reloadCloudLink);
  on('offlineModeSwitched', refreshRegistrationProfile);
  registerDatabaseMaintenanceStartListener(stopCloudLink);
  registerDatabaseMaintenanceEndListener(resumeAfterMaintenance);
}

function attempt(step: () => void, failureLine: string): void {
  try {
    step();
  } catch (error) {
    // The error ends here as a warning, and the caller goes on with its next step.
    log.warn(failureLine, error);
  }
}
