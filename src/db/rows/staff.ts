/*
 * Declares the row shapes for staff accounts, their station and permission assignments, and the
 * tokens of sessions, kitchen screens and customer displays. Most rows lead back to a user by id.
 * Times are mostly text, but one expiry is a number, so check the type before comparing.
 */
import type { Role } from '../../rules/access/roles.ts';
import type { Minor } from '../../rules/money.ts';

/** `users`. Holds credential hashes: never send it as it is. */
export interface UserRow {
  id: string;
  name: string;
  email: string | null;
  password: string;
  role: Role;
  /** No longer read; `pin_hash` holds the approval PIN. */
  pin: string | null;
  /**
   * Separate from `login_pin_hash`: a change to one of the two does not touch the other.
   */
  pin_hash: string | null;
  /** JSON text. */
  category_ids: string | null;
  is_active: number;
  terms_accepted_at: string | null;
  tokens_valid_after: string | null;
  station_assignments_configured: number;
  created_at: string;
  updated_at: string;
  login_pin_hash: string | null;
  payroll_hourly_rate_cents: Minor;
  /** Basis points: 200 is 2 %. */
  payroll_sales_bps: number;
  payroll_shift_rate_cents: Minor;
}

/** `station_users` */
export interface StationUserRow {
  user_id: string;
  station_id: string;
  created_at: string;
}

/** `user_permission_overrides` */
export interface UserPermissionOverrideRow {
  user_id: string;
  permission_id: string;
  effect: 'allow' | 'deny';
  updated_by: string;
  created_at: string;
  updated_at: string;
}

/** `authorization_audit_log` */
export interface AuthorizationAuditRow {
  id: number;
  batch_id: string;
  actor_user_id: string;
  target_type: 'role' | 'user';
  target_id: string;
  permission_id: string;
  /**
   * Null stands for no effect on that side of the change. A first override reads null here and,
   * for example, 'deny' in `next_effect`.
   */
  previous_effect: 'allow' | 'deny' | null;
  next_effect: 'allow' | 'deny' | null;
  details_json: string | null;
  created_at: string;
}

/** `revoked_tokens` */
export interface RevokedTokenRow {
  token_hash: string;
  /** Milliseconds since the epoch. */
  expires_at: number;
  revoked_at: string;
}

/** `kds_pairing_tokens` */
export interface KdsPairingTokenRow {
  id: string;
  token: string;
  station_id: string | null;
  /**
   * Text, whereas `expires_at` of a revoked token is a number of milliseconds. One comparison
   * cannot serve both.
   */
  expires_at: string;
  created_at: string;
}

/** `customer_display_tokens` */
export interface CustomerDisplayTokenRow {
  id: string;
  token_hash: string;
  label: string;
  created_by: string | null;
  created_at: string;
  last_seen_at: string | null;
  revoked_at: string | null;
}
