import type { Database } from 'better-sqlite3';
import type { KitchenStationRow } from '../rows/configuration.ts';
import type { RevokedTokenRow } from '../rows/staff.ts';
import { sql } from '../sql.ts';

/** What is read from the live database before it is replaced, so that the replacement cannot reopen what was shut. */

export type KitchenStationSecurityState = Pick<KitchenStationRow, 'id' | 'is_active' | 'category_ids'>;

export function captureKitchenStationSecurityState(db: Database): KitchenStationSecurityState[] {
  return rowsIfReadable(db, 'SELECT id, is_active, category_ids FROM kitchen_stations');
}

export function readRevocations(db: Database): RevokedTokenRow[] {
  return rowsIfReadable(db, 'SELECT token_hash, expires_at, revoked_at FROM revoked_tokens');
}

/** A damaged database must still be replaceable. */
export function rowsIfReadable<Row>(db: Database, query: string): Row[] {
  try {
    return sql<Row>(query, db).all();
  } catch {
    return [];
  }
}
