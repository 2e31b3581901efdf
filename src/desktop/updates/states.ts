/** The types and pure rules of the self-update. */
import { errorCode } from '../../rules/errors.ts';
import { fieldsOf, toText } from '../../rules/fields.ts';

type UpdateState =
  | 'not-checked-yet'
  | 'checking'
  | 'up-to-date'
  | 'available'
  | 'downloading'
  | 'ready-to-install'
  | 'check-failed'
  | 'offline'
  | 'store-managed'
  | 'linux-managed'
  | 'dev-mode';

export interface UpdateStatus {
  status: UpdateState;
  version?: string;
  percent?: number;
  reason?: 'manifest-missing' | 'download-failed' | 'unknown';
  error?: string;
  releaseDate?: unknown;
  releaseNotes?: unknown;
}

export type UpdaterPhase = 'check' | 'download';

export interface UpdateProgress {
  storedUpdateStatus: UpdateStatus;
  /** "download" from the approval of one until it completes, fails or is cancelled. */
  updaterPhase: UpdaterPhase;
  /** A download has completed in this run. Never cleared. */
  stagedUpdateReady: boolean;
}

export const OFFLINE_MODE_STATUS = { status: 'offline', reason: 'unknown', error: 'Offline mode is on' } as const;

const NETWORK_ERROR_CODES = [
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ERR_NAME_NOT_RESOLVED',
  'ERR_TIMED_OUT',
  'ERR_ADDRESS_UNREACHABLE',
  'ERR_PROXY_CONNECTION_FAILED',
];
const NETWORK_CODE_FAMILIES = /^ERR_(NETWORK|INTERNET|CONNECTION)_/;
const NETWORK_MESSAGES = [
  /ENOTFOUND|getaddrinfo|socket hang up|network.*(unreachable|timeout)/i,
  /ERR_(NETWORK|INTERNET|CONNECTION)_[A-Z_]/i,
  /ERR_(NAME_NOT_RESOLVED|TIMED_OUT|ADDRESS_UNREACHABLE|PROXY_CONNECTION_FAILED)/i,
];

const MANIFEST_ERROR_CODES = ['ERR_UPDATER_CHANNEL_FILE_NOT_FOUND', 'ENOENT'];
const MANIFEST_MESSAGES = [
  /\b404\b|Cannot find latest/i,
  /(\bENOENT\b|no such file|file not found|cannot find).*app-update\.yml/is,
  /app-update\.yml.*(\bENOENT\b|no such file|file not found)/is,
];

/** The status that an error stands for. A shop without a connection is not told that its build is broken. */
export function classifyUpdateError(error: unknown, phase: UpdaterPhase = 'check'): UpdateStatus {
  const { message } = fieldsOf(error);
  const detail = typeof message === 'string' && message ? message : toText(error);
  const code = errorCode(error) ?? '';
  const says = (patterns: RegExp[]) => patterns.some((pattern) => pattern.test(detail));

  if (NETWORK_ERROR_CODES.includes(code) || NETWORK_CODE_FAMILIES.test(code) || says(NETWORK_MESSAGES)) {
    return { status: 'offline', reason: 'unknown', error: detail };
  }
  if (phase === 'download') return { status: 'check-failed', reason: 'download-failed', error: detail };
  const isManifestMissing = MANIFEST_ERROR_CODES.includes(code) || says(MANIFEST_MESSAGES);
  return { status: 'check-failed', reason: isManifestMissing ? 'manifest-missing' : 'unknown', error: detail };
}

export function isInstallReady({ storedUpdateStatus, stagedUpdateReady }: UpdateProgress): boolean {
  return stagedUpdateReady || storedUpdateStatus.status === 'ready-to-install';
}

export function isUpdateCheckInFlight({ storedUpdateStatus, updaterPhase }: UpdateProgress): boolean {
  return storedUpdateStatus.status === 'checking' || updaterPhase === 'download';
}

export function isAwaitingCheckResult({ storedUpdateStatus, updaterPhase }: UpdateProgress): boolean {
  return updaterPhase === 'check' && storedUpdateStatus.status === 'checking';
}

export function canStartUpdateDownload({
  storedUpdateStatus,
  updaterPhase,
  stagedUpdateReady,
}: UpdateProgress): boolean {
  return storedUpdateStatus.status === 'available' && updaterPhase !== 'download' && !stagedUpdateReady;
}

/** "beta" for 2.3.0-beta.4. A numeric identifier names no channel. */
export function prereleaseChannelOf(version: string): string | null {
  const identifier = /^[\d.]+-([^.+]+)/.exec(version)?.[1];
  return identifier && /\D/.test(identifier) ? identifier : null;
}

/** A null channel is the stable one. Only a beta build that stays on the beta channel may downgrade. */
export function resolveUpdateChannel(buildChannel: string | null, betaOptIn: boolean) {
  return {
    channel: betaOptIn ? 'beta' : null,
    allowPrerelease: betaOptIn,
    allowDowngrade: betaOptIn && buildChannel === 'beta',
  };
}

/** What the page is told when it asks. The release notes reach it only with the pushed status. */
export function toIpcUpdateStatus(stored: UpdateStatus, currentVersion: string) {
  const fields = (['status', 'version', 'percent', 'reason', 'error'] as const).filter((f) => stored[f] !== undefined);
  return { ...Object.fromEntries(fields.map((field) => [field, stored[field]])), info: { version: currentVersion } };
}
