import { normalizeIpForRateLimit } from '../../platform/ip-addresses.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import {
  isSecureStorageAvailable,
  readSecureFile,
  secureFileExists,
  writeSecureFile,
} from '../../platform/secure-file.ts';
import { isMasterPinFormat } from '../../rules/access/credentials.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { hashCredential } from './accounts.ts';
import { AttemptWindows } from './attempt-counters.ts';

/** Outside the database, so that no restore, import or wipe reveals or changes the PIN. */
const FILE = 'master-pin.enc';

const RATE_LIMIT_MAX_ATTEMPTS = 5;
const RATE_LIMIT_WINDOW_MS = 15 * MINUTE_MS;

const wrongPins = new AttemptWindows(RATE_LIMIT_MAX_ATTEMPTS, RATE_LIMIT_WINDOW_MS);

export type MasterPinCheck = { ok: true } | { ok: false; status: number; error: string };

const UNAVAILABLE = failed(
  503,
  'Master PIN is not available on this device (OS encryption unavailable). ' +
    'Master PIN-gated operations require a desktop environment with keyring support.',
);
const NOT_SET = failed(409, 'Master PIN is not set on this device yet. Set one in Settings first.');
const LOCKED = failed(429, 'Too many incorrect Master PIN attempts. Try again later.');
const INVALID = failed(403, 'Invalid Master PIN');

function failed(status: number, error: string): MasterPinCheck {
  return { ok: false, status, error };
}

export function isMasterPinAvailable(): boolean {
  return isSecureStorageAvailable();
}

/** A file that cannot be read counts as set, and then matches no PIN. */
export function isMasterPinSet(): boolean {
  return secureFileExists(FILE);
}

/** Stores the first PIN, or replaces the current one. */
export function setMasterPin(pin: string): void {
  if (!isMasterPinFormat(pin)) throw new Error('Master PIN must be exactly 4 digits');
  const updatedAt = new Date().toISOString();
  const createdAt = readRecord()?.createdAt ?? updatedAt;
  writeSecureFile(FILE, JSON.stringify({ hash: hashCredential(pin), createdAt, updatedAt }));
}

/** Checks a PIN against the key's budget of wrong ones. A malformed PIN uses up no attempt. */
export function authorizeMasterPin(pin: unknown, rateLimitKey: string): MasterPinCheck {
  if (!isMasterPinAvailable()) return UNAVAILABLE;
  if (!isMasterPinSet()) return NOT_SET;
  if (isMasterPinRateLimited(rateLimitKey)) return LOCKED;
  if (!isMasterPinFormat(pin)) return INVALID;
  if (!verifyMasterPin(pin)) {
    wrongPins.count(rateLimitKey);
    return isMasterPinRateLimited(rateLimitKey) ? LOCKED : INVALID;
  }
  wrongPins.forget(rateLimitKey);
  return { ok: true };
}

/** The check of an HTTP client, which has one budget for all routes that ask for the PIN. */
export function assertMasterPin(pin: unknown, address: string): void {
  const check = authorizeMasterPin(pin, `http:master-pin:${normalizeIpForRateLimit(address)}`);
  if (!check.ok) throw new Refusal(check.status, check.error);
}

/** Lifts every lock, as a restart does. Exported for tests. */
export function forgetMasterPinAttempts(): void {
  wrongPins.forgetAll();
}

function readRecord(): { hash: string; createdAt: unknown } | undefined {
  const { hash, createdAt } = fieldsOf(parseJson(readSecureFile(FILE)));
  return typeof hash === 'string' && hash ? { hash, createdAt } : undefined;
}

function verifyMasterPin(pin: string): boolean {
  return verifyPin(readRecord()?.hash, pin);
}

function isMasterPinRateLimited(key: string): boolean {
  return wrongPins.isSpent(key);
}
