import { getSettingValue } from '../../db/settings/settings-store.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { backoffMs } from '../../rules/backoff.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { trimmedText } from '../../rules/fields.ts';
import { runBackground } from './background.ts';
import { register } from './registration.ts';
import { isDeletionUnresolved, isDisabledByUser, isFlagOn } from './settings.ts';
import { isHalted, link } from './state.ts';

const AUTO_REGISTER_MAX_BACKOFF_MS = 30 * MINUTE_MS;

/** Failures in a row. Only a success resets it, so the back-off outlasts a reload. */
let autoRegisterAttempts = 0;
let autoRegisterInFlight = false;

/** Keeps the service's copy of the store profile current. Before first-run setup there is no store to register. */
export function refreshRegistrationProfile(): void {
  if (link.runtimeStarted && trimmedText(getSettingValue('business_name'))) attemptAutoRegister();
}

function attemptAutoRegister(): void {
  if (link.autoRegisterTimer || autoRegisterInFlight || !isRegistrationWanted()) return;
  runBackground(registerOrRetryLater(), 'auto-registration');
}

async function registerOrRetryLater(): Promise<void> {
  autoRegisterInFlight = true;
  try {
    await register();
    autoRegisterAttempts = 0;
  } catch (error) {
    if (isRegistrationWanted()) scheduleRetry();
    throw error;
  } finally {
    autoRegisterInFlight = false;
  }
}

function scheduleRetry(): void {
  autoRegisterAttempts += 1;
  const waitMs = backoffMs({ firstMs: 1000, maxMs: AUTO_REGISTER_MAX_BACKOFF_MS }, autoRegisterAttempts);
  link.autoRegisterTimer = setTimeout(() => {
    link.autoRegisterTimer = undefined;
    attemptAutoRegister();
  }, waitMs).unref();
}

function isRegistrationWanted(): boolean {
  if (isHalted() || isOfflineMode()) return false;
  try {
    return !isDeletionUnresolved() && isFlagOn('cloud_sync_enabled') && !isDisabledByUser();
  } catch {
    // The database is being replaced.
    return false;
  }
}
