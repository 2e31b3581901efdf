/*
 * Gathers the version, build and platform of the running program for a failure's record, putting
 * "unknown" where a value is not one the report rules accept.
 */
import { getBuildIdentity } from '../../platform/build-identity.ts';
import { host } from '../../platform/host.ts';
import { type BuildFacts, isBuildLabel, PLATFORMS } from '../../rules/diagnostics/report.ts';
import { isOneOf } from '../../rules/fields.ts';

export function currentBuildFacts(): BuildFacts {
  return {
    app_version: labelOrUnknown(host().version),
    app_build: labelOrUnknown(getBuildIdentity()),
    platform: isOneOf(PLATFORMS, process.platform) ? process.platform : 'unknown',
  };
}

function labelOrUnknown(label: string): string {
  return isBuildLabel(label) ? label : 'unknown';
}
