import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Fields, fieldsOf, parseJson, trimmedText } from '../rules/fields.ts';
import { host } from './host.ts';

/** "dev", "custom", "unknown", or the source commit that packaging stamped into the application. */
export function getBuildIdentity(): string {
  if (!host().isPackaged) return 'dev';
  const { schema_version, build_id, source_commit } = readBuildStamp();
  if (schema_version !== 1 || typeof build_id !== 'string') return 'unknown';
  const isCommit = /^[\da-f]{40}$/i.test(build_id) && source_commit === build_id;
  return isCommit || build_id === 'custom' ? build_id : 'unknown';
}

/** True only for a package that the release workflow made. */
export function isOfficialReleaseBuild(): boolean {
  return host().isPackaged && readBuildStamp().official_release === true;
}

/** The analytics token and host that the release workflow stamped into the build. Either may be missing. */
export function readBuildPostHogSettings(): { token?: string; host?: string } {
  const { posthog_project_token, posthog_host } = readBuildStamp();
  return { token: trimmedText(posthog_project_token) || undefined, host: trimmedText(posthog_host) || undefined };
}

/** No fields when the file is missing or unreadable. */
function readBuildStamp(): Fields {
  try {
    return fieldsOf(parseJson(readFileSync(join(host().resourcesDir, 'build-identity.json'), 'utf8')));
  } catch {
    return {};
  }
}
