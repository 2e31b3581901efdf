import { isDiagnosticsTransmissionEnabled } from '../../../db/settings/switches.ts';
import { PRODUCT_ANALYTICS_LEVEL_SETTING, parseProductAnalyticsLevel } from '../../../rules/analytics/levels.ts';
import { refuse } from '../../../rules/refusal.ts';
import { saveSettings } from '../../../shop/settings/values.ts';
import { postHogConnectOrigin } from './config.ts';
import { syncPostHogIdentity } from './events.ts';
import { productAnalyticsChoicePending, readProductAnalyticsLevel } from './identity.ts';
import { readInstallationEmail } from './properties.ts';

export function readProductAnalyticsChoice() {
  return {
    level: readProductAnalyticsLevel(),
    // The question is put to the owner only where the answer matters.
    choice_pending: productAnalyticsChoicePending() && postHogConnectOrigin() !== null,
    email: readInstallationEmail() ?? null,
    diagnostics_enabled: isDiagnosticsTransmissionEnabled(),
  };
}

/** "off" also silences the telemetry collector. */
export function chooseSharingLevel(sent: unknown) {
  const level = parseProductAnalyticsLevel(sent) ?? refuse(400, 'level must be "full", "anonymous" or "off"');
  const sharing = level !== 'off';
  saveSettings({
    [PRODUCT_ANALYTICS_LEVEL_SETTING]: level,
    telemetry_enabled: sharing,
    anonymous_data_consent: sharing,
  });
  syncPostHogIdentity();
  return readProductAnalyticsChoice();
}
