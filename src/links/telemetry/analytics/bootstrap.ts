import { postHogNetworkSuppressed } from './config.ts';
import { getConsentState, invalidatePostHogConsentCache, permittedProject } from './consent.ts';
import { readSuperProperties } from './properties.ts';

/** What the screens need to run a client of their own. Throws when the database cannot be read. */
export function readPostHogBootstrap() {
  invalidatePostHogConsentCache();
  const consent = postHogNetworkSuppressed() ? null : getConsentState();
  const project = consent && permittedProject(consent);
  if (!consent || !project) return { enabled: false } as const;
  const { level, identity, diagnosticsEnabled } = consent;
  return {
    enabled: true,
    distinctId: identity.distinctId,
    // At the "anonymous" level the register has already created a PostHog person, which the screens' events join.
    identified: identity.identified || level === 'anonymous',
    ...project,
    telemetryEnabled: level !== 'off',
    accountLinked: level === 'full',
    diagnosticsEnabled,
    superProperties: readSuperProperties(consent),
  } as const;
}
