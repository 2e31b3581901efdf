import { getSettingValue } from '../../../db/settings/settings-store.ts';
import { log } from '../../../platform/log.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { type Fields, fieldsOf, isOneOf } from '../../../rules/fields.ts';
import { type DeviceKey, newDeviceKey, sealDeviceKey, unsealDeviceKey } from '../device-key.ts';
import { readJsonFile, supportStatePath, writeStateFile } from '../state-files.ts';

export const SUPPORT_CONSENT_KEY = 'support_snapshot_consent';
const STATE_FILE = 'support-snapshot.json';

export interface SupportSnapshotState {
  /** Increases with every marked change, so a delivery can tell whether more changes came while it ran. */
  readonly revision: number;
  /** A snapshot is due, however recent the last one. */
  readonly pending: boolean;
  readonly reasons: readonly string[];
  /** Failures since the last success. */
  readonly attempts: number;
  /** In milliseconds since 1970. */
  readonly next_attempt_at: number;
  readonly last_sent_at: string | null;
  readonly last_error: string | null;
  readonly last_error_code: string | null;
  readonly erase_pending: boolean;
  /** Every close up to this id has been in a delivered snapshot. */
  readonly closures_acked_through: number;
}

export const NO_FAILURE = { attempts: 0, next_attempt_at: 0, last_error: null, last_error_code: null } as const;

const DEFAULT_STATE: SupportSnapshotState = {
  revision: 0,
  pending: true,
  reasons: [],
  ...NO_FAILURE,
  last_sent_at: null,
  erase_pending: false,
  closures_acked_through: 0,
};

/** Null until the owner has been asked. */
export function readConsent(): 'granted' | 'declined' | null {
  const answer = getSettingValue(SUPPORT_CONSENT_KEY);
  return isOneOf(['granted', 'declined'], answer) ? answer : null;
}

export function readState(): SupportSnapshotState {
  return stateOf(readFile());
}

/** Applies the changes to the state as it is now, so that whatever was marked during a request survives it. */
export function updateState(changesFor: (state: SupportSnapshotState) => Partial<SupportSnapshotState>): void {
  const file = readFile();
  const state = stateOf(file);
  writeStateFile(STATE_FILE, { state: { ...state, ...changesFor(state) }, device: file.device ?? null });
}

/** The stored key, or a new one. The cloud learns of a key by its first use. */
export function ensureSnapshotKey(): DeviceKey {
  const stored = unsealDeviceKey(readFile().device);
  if (stored) return stored;
  const key = newDeviceKey();
  writeStateFile(STATE_FILE, { state: readState(), device: sealDeviceKey(key) });
  return key;
}

export function forgetSnapshotKey(): void {
  writeStateFile(STATE_FILE, { state: readState(), device: null });
}

function stateOf(file: Fields): SupportSnapshotState {
  return { ...DEFAULT_STATE, ...fieldsOf(file.state) };
}

function readFile(): Fields {
  try {
    return readJsonFile(supportStatePath(STATE_FILE));
  } catch (error) {
    log.warn(`[SupportSnapshot] ${STATE_FILE} unreadable, starting over: ${errorMessage(error)}`);
    // An erase request may have been pending, and repeating one does no harm.
    return { state: { erase_pending: readConsent() === 'declined' } };
  }
}
