import { randomUUID } from 'node:crypto';
import type { DatabaseAdmissionReservation } from './admission.ts';

/**
 * A request that one listener has admitted and forwards to another must not be refused there: maintenance is already
 * waiting for it. A single-use token passes the admission on, and holds the reservation until the token is used.
 */

export const MAINTENANCE_HANDOFF_HEADER = 'x-mirel-maintenance-handoff';

const MAINTENANCE_HANDOFF_TTL_MS = 15_000;

const handoffs = new Map<string, { reservation: DatabaseAdmissionReservation; expiresAt: number }>();

/** Null when there is no admission left to hand over. Revoke the token when the forward ends, however it ends. */
export function createDatabaseMaintenanceHandoff(reservation: DatabaseAdmissionReservation | undefined): string | null {
  if (!reservation?.retain()) return null;
  for (const [token, { expiresAt }] of handoffs) {
    if (expiresAt <= Date.now()) revokeDatabaseMaintenanceHandoff(token);
  }
  const token = randomUUID();
  handoffs.set(token, { reservation, expiresAt: Date.now() + MAINTENANCE_HANDOFF_TTL_MS });
  return token;
}

/** The token's hold passes to the caller, who must release it. */
export function consumeDatabaseMaintenanceHandoff(token: string): DatabaseAdmissionReservation | null {
  const handoff = handoffs.get(token);
  if (!handoff) return null;
  if (Date.now() > handoff.expiresAt || handoff.reservation.isReleased()) {
    revokeDatabaseMaintenanceHandoff(token);
    return null;
  }
  handoffs.delete(token);
  return handoff.reservation;
}

export function revokeDatabaseMaintenanceHandoff(token: string): void {
  const handoff = handoffs.get(token);
  handoffs.delete(token);
  handoff?.reservation.release();
}
