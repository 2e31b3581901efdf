import type { Database } from 'better-sqlite3';
import type { KitchenStationRow } from '../rows/configuration.ts';
import type { RevokedTokenRow } from '../rows/staff.ts';
import { rowsIfReadable } from './unreadable.ts';

/** Read from the live database before it is replaced, so that the replacement cannot bring back removed access. */

export type KitchenStationSecurityState = Pick<KitchenStationRow, 'id' | 'is_active' | 'category_ids'>;

export function captureKitchenStationSecurityState(db: Database): KitchenStationSecurityState[] {
  return rowsIfReadable(db, 'kitchen_stations', 'SELECT id, is_active, category_ids FROM kitchen_stations');
}

export function readRevocations(db: Database): RevokedTokenRow[] {
  return rowsIfReadable(db, 'revoked_tokens', 'SELECT token_hash, expires_at, revoked_at FROM revoked_tokens');
}
