import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getConfigDir } from '../../db/paths.ts';
import { log } from '../../platform/log.ts';
import { LOCAL_HOST_NAMES } from '../../rules/allowed-urls.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { fieldsOf, isList, trimmedText } from '../../rules/fields.ts';

const FILE_NAME = 'remote-access.json';
const REMOTE_ACCESS_CACHE_MS = 30_000;
const HOST_LABEL = /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/;

let cached: { hostnames: ReadonlySet<string>; readAt: number } | undefined;

/** The public host names under which the owner lets a tunnel serve the register. An edit shows within 30 seconds. */
export function getRemoteAccessHostnames(): ReadonlySet<string> {
  if (!cached || Math.abs(Date.now() - cached.readAt) >= REMOTE_ACCESS_CACHE_MS) {
    cached = { hostnames: new Set(readHostnames()), readAt: Date.now() };
  }
  return cached.hostnames;
}

function readHostnames(): string[] {
  try {
    const { hostnames } = fieldsOf(JSON.parse(readFileSync(join(getConfigDir(), FILE_NAME), 'utf8')));
    return isList(hostnames) ? hostnames.map((name) => trimmedText(name).toLowerCase()).filter(isPublicHostname) : [];
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') log.warn(`[RemoteAccess] ${FILE_NAME} ignored: ${errorMessage(error)}`);
    return [];
  }
}

function isPublicHostname(name: string): boolean {
  const labels = name.split('.');
  return labels.length >= 2 && labels.every((label) => HOST_LABEL.test(label)) && !LOCAL_HOST_NAMES.includes(name);
}
