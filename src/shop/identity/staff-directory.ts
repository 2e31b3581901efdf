import type { UserRow } from '../../db/rows/staff.ts';
import { one, sql } from '../../db/sql.ts';
import { utcTodayDate } from '../../db/timestamps.ts';
import { isRole, ROLE_KEYS } from '../../rules/access/roles.ts';
import type { Fields } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { getUserKdsStationIds } from './station-assignments.ts';

/** The only form in which an account leaves the staff routes: no hash is among these. */
const STAFF_SELECT_FIELDS = `id, name, email, role, pin_hash IS NOT NULL AS has_pin,
  login_pin_hash IS NOT NULL AS has_login_pin, is_active, created_at, updated_at`;

export interface StaffRecord
  extends Pick<UserRow, 'id' | 'name' | 'email' | 'role' | 'is_active' | 'created_at' | 'updated_at'> {
  has_pin: 0 | 1;
  has_login_pin: 0 | 1;
}

export const STAFF_NOT_FOUND = 'Staff member not found';
export const UNKNOWN_ROLE = `role must be one of: ${ROLE_KEYS.join(', ')}`;

export function listStaff({ role, active }: Fields = {}): StaffRecord[] {
  if (role && !isRole(role)) throw new Refusal(400, UNKNOWN_ROLE);
  const isActive = active === 'true' || active === 'false' ? Number(active === 'true') : null;
  return sql<StaffRecord>(
    `SELECT ${STAFF_SELECT_FIELDS} FROM users
     WHERE (@role IS NULL OR role = @role) AND (@isActive IS NULL OR is_active = @isActive)
     ORDER BY role, name`,
  ).all({ role: role || null, isActive });
}

/** Those who can approve an action at the till with their override PIN. */
export function listApprovers() {
  return sql<Pick<StaffRecord, 'id' | 'name' | 'role' | 'is_active' | 'has_pin'>>(
    `SELECT id, name, role, is_active, 1 AS has_pin FROM users
     WHERE is_active = 1 AND role IN ('owner', 'manager') AND pin_hash IS NOT NULL ORDER BY name`,
  ).all();
}

export function getStaffRecord(id: string): StaffRecord {
  return (
    sql<StaffRecord>(`SELECT ${STAFF_SELECT_FIELDS} FROM users WHERE id = ?`).get(id) ?? refuse(404, STAFF_NOT_FOUND)
  );
}

export function getStaffDetail(id: string) {
  const record = getStaffRecord(id);
  const station_ids = record.role === 'chef' ? (getUserKdsStationIds(id) ?? []) : undefined;
  return { ...record, performance: performanceToday(id), station_ids };
}

/** The cast stops the planner from using the index by user, which would read every order this person ever took. */
function performanceToday(userId: string) {
  const figures = sql<{ orders_served: number; total_sales: Major }>(
    `SELECT COUNT(*) AS orders_served, COALESCE(SUM(total), 0) AS total_sales FROM orders
     WHERE created_at >= @day AND created_at < date(@day, '+1 day')
       AND CAST(user_id AS TEXT) = @userId AND status IS NOT 'cancelled'`,
  );
  return one(figures.get({ day: utcTodayDate(), userId }));
}
