import { randomBytes, randomUUID } from 'node:crypto';
import type { KdsPairingTokenRow } from '../../db/rows/staff.ts';
import { insertRow } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { type Fields, toText } from '../../rules/fields.ts';
import { requireActiveStation } from './stations.ts';

const PAIRING_LIFETIME_MS = 5 * MINUTE_MS;

/** A short-lived token for a new kitchen screen. Only its digest is stored. */
export function createPairingToken({ station_id }: Fields) {
  const station = station_id ? requireActiveStation(toText(station_id)) : undefined;
  const id = randomUUID();
  const token = randomBytes(32).toString('hex');
  const expires_at = toDbTimestamp(Date.now() + PAIRING_LIFETIME_MS);
  insertRow<KdsPairingTokenRow>('kds_pairing_tokens', {
    id,
    token: sha256Hex(token),
    station_id: station?.id ?? null,
    expires_at,
    created_at: now(),
  });
  return {
    id,
    token,
    station_id,
    expires_at,
    pairing_url: `mirel://kds/pair?token=${token}`,
    web_url: `/kds/pair?token=${token}`,
  };
}
