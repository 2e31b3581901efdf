import type { Database } from 'better-sqlite3';
import {
  captureKitchenStationSecurityState,
  type KitchenStationSecurityState,
  readRevocations,
} from '../../db/replacement/security-state.ts';
import type { RevokedTokenRow } from '../../db/rows/staff.ts';
import {
  captureUserSecurityState,
  captureUserStationSecurityState,
  mergeRevocations,
  mergeUserSecurityState,
  mergeUserStationSecurityState,
  type UserSecurityState,
  type UserStationState,
} from './accounts.ts';
import { mergeRestoreOutboxState, type RestoreOutboxState } from './outboxes.ts';
import {
  type CarriedSettings,
  captureKdsEnabledSetting,
  captureRestoreProtectedSettings,
  mergeRestoreProtectedSettings,
  writeSettings,
} from './settings.ts';

/** The state of this installation and its current staff, which a restore or import must leave unchanged. */
export interface LiveState {
  readonly revocations: readonly RevokedTokenRow[];
  readonly users: readonly UserSecurityState[];
  readonly assignments: readonly UserStationState[];
  readonly stations: readonly KitchenStationSecurityState[];
  readonly kdsEnabled: CarriedSettings;
  /** Undefined when they could not be read. */
  readonly protectedSettings: CarriedSettings | undefined;
  /** Only for a replacement that overwrites those tables. */
  readonly outboxes?: RestoreOutboxState;
}

export function captureLiveState(db: Database, revocations = readRevocations(db)): LiveState {
  return {
    revocations,
    users: captureUserSecurityState(db),
    assignments: captureUserStationSecurityState(db),
    stations: captureKitchenStationSecurityState(db),
    kdsEnabled: captureKdsEnabledSetting(db),
    protectedSettings: captureRestoreProtectedSettings(db),
  };
}

/** Writes the state over the replaced data of the live connection, in the caller's transaction, and unpairs all screens. */
export function mergeLiveState(db: Database, state: LiveState): void {
  const userIds = state.users.map(({ id }) => id);
  mergeUserSecurityState(db, state.users);
  mergeUserStationSecurityState(db, state.assignments, userIds, state.stations);
  writeSettings(state.kdsEnabled);
  mergeRestoreProtectedSettings(db, state.protectedSettings);
  db.exec('DELETE FROM kds_pairing_tokens; DELETE FROM customer_display_tokens');
  if (state.outboxes) mergeRestoreOutboxState(db, state.outboxes);
  mergeRevocations(db, state.revocations);
}
