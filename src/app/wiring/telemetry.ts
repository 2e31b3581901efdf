/*
 * Connects telemetry to the shop's events. Two provide calls lend its functions to the diagnostics
 * and security-header code. The listeners then send usage events, pass on escaped errors and
 * failed requests, and sync the PostHog identity when settings, the business profile, staff, setup
 * or offline mode change.
 */
import { analyticsOrigin } from '../../api/http/security-headers.ts';
import { postHogConnectOrigin } from '../../links/telemetry/analytics/config.ts';
import {
  capturePostHogApiFailure,
  capturePostHogException,
  capturePostHogUsage,
  syncPostHogIdentity,
} from '../../links/telemetry/analytics/events.ts';
import { isTelemetrySuppressed } from '../../links/telemetry/collector.ts';
import { sendAnonymousDiagnosticReport, sendEvent, telemetry } from '../../links/telemetry/service.ts';
import { telemetryLink } from '../../shop/diagnostics/links.ts';
import { on } from '../../shop/events.ts';
import { boolFlag } from '../../shop/settings/values.ts';

/**
 * A write to one of these keys syncs the PostHog identity; writes to other keys leave it alone.
 */
const IDENTITY_SETTINGS = ['telemetry_enabled', 'email', 'diagnostics_consent', 'diagnostics_transmission_enabled'];

export function wireTelemetry(): void {
  telemetryLink.provide({ isTelemetrySuppressed, sendAnonymousDiagnosticReport });
  analyticsOrigin.provide(postHogConnectOrigin);

  on('featureUsed', (use) => sendEvent('feature_used', use));
  on('settingWritten', ({ key, value }) => {
    if (IDENTITY_SETTINGS.includes(key)) syncPostHogIdentity();
    // Only a write that turns the setting on is reported. Turning it off sends nothing.
    if (key === 'split_checks_enabled' && boolFlag(value) === 'true') {
      void sendEvent('feature_used', { feature: 'split_checks', action: 'enabled' });
    }
  });
  // Saving another section of the profile does not sync the identity.
  on('storeProfileSaved', ({ section }) => section === 'business' && syncPostHogIdentity());
  on('staffEdited', syncPostHogIdentity);
  on('setupCompleted', ({ profile, serviceModel, businessType }) => {
    syncPostHogIdentity();
    // Puts the event's fields under the snake_case names that the captured event carries.
    const store = { setup_profile: profile, service_model: serviceModel, business_type: businessType };
    capturePostHogUsage('setup_completed', store);
  });
  on('offlineModeSwitched', ({ offline }) => {
    // Runs for both directions of the switch, whereas the daily checks below are either suspended
    // or resumed.
    syncPostHogIdentity();
    if (offline) telemetry.suspendDailyChecks();
    else telemetry.resumeDailyChecks();
  });

  on('errorEscaped', ({ origin, error }) => capturePostHogException(origin, error));
  on('requestFailed', ({ method, route, status }) => capturePostHogApiFailure(method, route, status));
}
