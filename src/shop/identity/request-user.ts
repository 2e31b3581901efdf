import type { Role } from '../../rules/access/roles.ts';

/** The signed-in member of staff on whose behalf an operation runs: the token's claims, with the current role. */
export interface RequestUser {
  readonly userId: string;
  readonly role: Role;
  readonly email?: string;
  readonly remember?: boolean;
  readonly jti?: string;
  readonly tenantId?: string | number;
  /** Only on behalf of a remote-support session: its `sid` and `staff`. */
  readonly support?: unknown;
  /** When the token was issued and when it expires, in seconds since the epoch. */
  readonly iat?: number;
  readonly exp?: number;
}
