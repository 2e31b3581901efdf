import { sqlValue } from '../../db/sql.ts';
import { verifyPin } from '../../platform/pin-hash.ts';
import {
  isStaffPin,
  isValidEmail,
  normalizeEmail,
  PASSWORD_POLICY_MESSAGE,
  pinText,
  validatePassword,
} from '../../rules/access/credentials.ts';
import { hasRole, isRole, OPERATIONAL_ROLES, type Role } from '../../rules/access/roles.ts';
import { type Fields, isList, trimmedText } from '../../rules/fields.ts';
import type { Refusal } from '../../rules/refusal.ts';
import { rejection } from '../diagnostics/rejection.ts';
import { listLoginPinHolders } from './accounts.ts';
import { isLoginPinLocked, recordLoginPinFailure } from './pin-attempts.ts';
import { UNKNOWN_ROLE } from './staff-directory.ts';
import { isActiveStation } from './station-assignments.ts';

const MAX_STATIONS = 100;
const MAX_STATION_ID_LENGTH = 128;

/** The errors of a staff form by validation code: the message, then the `code` and status if they are special. */
const FAULTS = {
  required_fields: ['name, email, password, and role are required'],
  status_change_requires_action: ['Use /deactivate or /reactivate endpoints to change account status'],
  email_missing: ['email is required'],
  email_invalid: ['Enter a valid email address', 'email_invalid'],
  password_policy: [PASSWORD_POLICY_MESSAGE],
  role_invalid: [UNKNOWN_ROLE],
  station_list_invalid: [`station_ids must contain at most ${MAX_STATIONS} valid station IDs`],
  station_role_mismatch: ['Kitchen stations can only be assigned to chef accounts'],
  station_unavailable: ['One or more station_ids do not match an active kitchen station'],
  pin_role_mismatch: ['PINs are only permitted for owner and manager roles', 'pin_role_forbidden'],
  pin_invalid: ['PIN must be between 4 and 6 numeric digits', 'pin_invalid'],
  login_pin_invalid: ['Login PIN must be between 4 and 6 numeric digits', 'login_pin_invalid'],
  login_pin_taken: ['This login PIN is already used by another staff member', 'login_pin_taken'],
  login_pin_throttled: ['Too many login PIN conflicts. Try again later.', 'login_pin_throttled', 429],
} satisfies Record<string, FaultAnswer>;

type FaultAnswer = [message: string, code?: string, status?: number];

/** The checks of a staff form. Creating and editing apply the same ones, each in its own order. */
export class StaffForm {
  constructor(
    private readonly body: Fields,
    private readonly actorId: string,
    /** The account that is being edited; none for a new one. */
    private readonly accountId?: string,
  ) {}

  fault(validation_code: keyof typeof FAULTS): Refusal {
    const [message, code, status = 400]: FaultAnswer = FAULTS[validation_code];
    const point = this.accountId ? 'hb.backend.staff.update.validation' : 'hb.backend.staff.create.validation';
    return rejection(point, status, message, { code }, { facts: { validation_code } });
  }

  /** Empty when there is none. */
  name(): string {
    const { name } = this.body;
    return typeof name === 'string' || typeof name === 'number' ? String(name) : '';
  }

  email(): string {
    const email = normalizeEmail(this.body.email);
    if (!email) throw this.fault('email_missing');
    if (!isValidEmail(email)) throw this.fault('email_invalid');
    return email;
  }

  password(): string {
    if (!validatePassword(this.body.password)) throw this.fault('password_policy');
    return this.body.password;
  }

  role(): Role {
    if (!isRole(this.body.role)) throw this.fault('role_invalid');
    return this.body.role;
  }

  stationIds(role: Role): string[] {
    const ids = normalizeStationIds(this.body.station_ids);
    if (!ids) throw this.fault('station_list_invalid');
    if (ids.length > 0 && role !== 'chef') throw this.fault('station_role_mismatch');
    return ids;
  }

  /** A PIN is undefined when the form does not mention it, and empty when the form clears it. */
  pins(role: Role): { pin?: string; loginPin?: string } {
    const [pin, loginPin] = [this.body.pin, this.body.login_pin].map((value) =>
      value === undefined ? value : pinText(value),
    );
    if (pin && hasRole(role, OPERATIONAL_ROLES)) throw this.fault('pin_role_mismatch');
    if (pin && !isStaffPin(pin)) throw this.fault('pin_invalid');
    if (loginPin && !isStaffPin(loginPin)) throw this.fault('login_pin_invalid');
    if (loginPin) this.assertLoginPinFree(loginPin);
    return { pin, loginPin };
  }

  assertStationsActive(ids: readonly string[]): void {
    if (!ids.every(isActiveStation)) throw this.fault('station_unavailable');
  }

  /** A deactivated account keeps its address. */
  assertEmailFree(email: string): void {
    const holder = sqlValue<string>('SELECT id FROM users WHERE email = ?').get(email);
    if (holder === undefined || holder === this.accountId) return;
    const point = this.accountId ? 'hb.backend.staff.update.duplicate_email' : 'hb.backend.staff.duplicate_email';
    throw rejection(point, 400, 'Email already in use', { code: 'email_taken' });
  }

  /** A "taken" answer reveals a colleague's PIN, so such answers are limited like wrong guesses. */
  private assertLoginPinFree(pin: string): void {
    const key = `login-pin-taken:${this.actorId}`;
    if (isLoginPinLocked(key)) throw this.fault('login_pin_throttled');
    if (
      listLoginPinHolders().some(({ id, login_pin_hash }) => id !== this.accountId && verifyPin(login_pin_hash, pin))
    ) {
      recordLoginPinFailure(key);
      throw this.fault('login_pin_taken');
    }
  }
}

function normalizeStationIds(value: unknown = []): string[] | null {
  const isStationId = (id: unknown) => typeof id === 'string' && id.trim() !== '' && id.length <= MAX_STATION_ID_LENGTH;
  if (!isList(value) || value.length > MAX_STATIONS || !value.every(isStationId)) return null;
  return [...new Set(value.map(trimmedText))];
}
