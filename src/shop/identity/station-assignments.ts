import { sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';

/** The active kitchen stations to which the account is assigned; null when they cannot be looked up. */
export function getUserKdsStationIds(userId: string): string[] | null {
  try {
    return sqlValue<string>(
      `SELECT CAST(station_id AS TEXT) FROM station_users JOIN kitchen_stations ON kitchen_stations.id = station_id
       WHERE user_id = ? AND kitchen_stations.is_active = 1`,
    ).all(userId);
  } catch {
    return null;
  }
}

export function isActiveStation(stationId: string): boolean {
  return sqlValue('SELECT 1 FROM kitchen_stations WHERE id = ? AND is_active = 1').get(stationId) !== undefined;
}

/** Limits a chef to these stations. An empty list lifts the limit. */
export function assignStations(userId: string, stationIds: readonly string[]): void {
  sql('DELETE FROM station_users WHERE user_id = ?').run(userId);
  for (const stationId of stationIds) {
    sql('INSERT INTO station_users (user_id, station_id, created_at) VALUES (?, ?, ?)').run(userId, stationId, now());
  }
  sql('UPDATE users SET station_assignments_configured = ? WHERE id = ?').run(Number(stationIds.length > 0), userId);
}
