import { createSecretKey, type KeyObject, randomUUID } from 'node:crypto';
import jwt from 'jsonwebtoken';
import { sha256Hex } from '../../platform/digest.ts';
import { type Fields, fieldsOf } from '../../rules/fields.ts';
import { getJWTSecret } from './jwt-secret.ts';

const DAY_SECONDS = 86_400;
const DEVICE_TOKEN_SECONDS = 365 * DAY_SECONDS;
const DEVICE_TOKEN_KIND = 'register_device';
/** Changing this label ends the trust of every register. */
const DEVICE_KEY_PURPOSE = 'register-device';

/** What a token says of the sign-in from which it descends. */
export interface SignInClaims {
  /** When the user signed in, where that is not when this token was issued. */
  readonly auth_time?: number;
  /** The user's `tokens_valid_after` when the token was issued. Tokens of older versions lack it. */
  readonly valid_after?: string | null;
  readonly iat?: number;
}

/** What a verified session token says. Its `role` is informative only: decisions take the stored one. */
export interface SessionTokenClaims extends SignInClaims {
  readonly userId: string;
  readonly email?: string;
  readonly role?: string;
  readonly remember?: boolean;
  readonly tenantId?: number;
  /** Only in the token of a remote-support session: its `sid` and `staff`. */
  readonly support?: unknown;
  readonly kind?: string;
  readonly jti?: string;
  readonly exp?: number;
}

interface RegisterDeviceClaims extends SignInClaims {
  readonly issuerId: string;
  readonly jti: string;
}

let keys: { secret: string; session: KeyObject; device: KeyObject } | undefined;

/** The keys are built once for each secret: verifying a token with a text secret is fifty times slower. */
function currentKeys() {
  const secret = getJWTSecret();
  if (keys?.secret !== secret) {
    const device = createSecretKey(sha256Hex(`${secret}:${DEVICE_KEY_PURPOSE}`), 'utf8');
    keys = { secret, session: createSecretKey(secret, 'utf8'), device };
  }
  return keys;
}

/**
 * The token of an Authorization header, or undefined when it is not a bearer header. Always parse the header here. If
 * two checks parsed it differently, one could ignore a token as invalid while the next accepts it.
 */
export function bearerToken(header: string | undefined): string | undefined {
  return header?.startsWith('Bearer ') ? header.split(' ')[1] : undefined;
}

export function sessionLifetimeSeconds(remember: boolean | undefined): number {
  return remember ? 10 * DAY_SECONDS : DAY_SECONDS;
}

/**
 * The time that is compared with the last change of credentials. `iat` is not enough: times are whole seconds, so a
 * token that is refreshed constantly always has a successor issued in the same second as the change.
 */
export function signInTimeOf({ auth_time, iat }: SignInClaims): number | undefined {
  return auth_time ?? iat;
}

/** Signs the claims under a fresh `jti`. */
export function signSessionToken(
  claims: Omit<SessionTokenClaims, 'iat' | 'exp' | 'jti'>,
  lifetimeSeconds = sessionLifetimeSeconds(claims.remember),
): string {
  return sign(claims, currentKeys().session, lifetimeSeconds);
}

/** The claims of a well-signed, unexpired session token; null for anything else, and while there is no secret. */
export function verifySessionToken(token: string): SessionTokenClaims | null {
  const claims = verify(token, 'session');
  return typeof claims?.userId === 'string' ? { ...claims, userId: claims.userId } : null;
}

/** The token's claims, not verified. Use them only to refuse a request, never to allow one. */
export function unverifiedClaims(token: string): Fields {
  try {
    return fieldsOf(jwt.decode(token));
  } catch {
    return {};
  }
}

/** Signed under a key of its own, so that no session check accepts it. */
export function signDeviceToken(claims: Omit<RegisterDeviceClaims, 'iat' | 'jti'>): string {
  return sign({ kind: DEVICE_TOKEN_KIND, ...claims }, currentKeys().device, DEVICE_TOKEN_SECONDS);
}

export function verifyDeviceToken(token: string): RegisterDeviceClaims | null {
  const claims = verify(token, 'device');
  if (claims?.kind !== DEVICE_TOKEN_KIND || typeof claims.issuerId !== 'string') return null;
  return { ...claims, issuerId: claims.issuerId, jti: String(claims.jti) };
}

function sign(claims: object, key: KeyObject, expiresIn: number): string {
  return jwt.sign({ ...claims, jti: randomUUID() }, key, { algorithm: 'HS256', expiresIn });
}

function verify(token: string, key: 'session' | 'device'): jwt.JwtPayload | null {
  try {
    const payload = jwt.verify(token, currentKeys()[key], { algorithms: ['HS256'] });
    return typeof payload === 'string' ? null : payload;
  } catch {
    return null;
  }
}
