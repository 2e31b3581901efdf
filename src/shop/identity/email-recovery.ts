import { log } from '../../platform/log.ts';
import { seam } from '../../platform/seam.ts';
import { type Fields, fieldsOf, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findRegisteredOwnerId, getRegisteredOwnerEmail } from './owner-email.ts';
import { applyOwnerRecovery, PASSWORD_RESET, type RecoveryChannel, requireSetupDone } from './owner-recovery.ts';
import { readNewPassword } from './password-change.ts';

/** What recovery by e-mail needs of the cloud link. A call that the service refuses rejects with its HTTP `status`. */
export interface EmailRecoveryLink {
  isEmailRecoveryAvailable(): boolean;
  /** False when a verification mail had to be sent first. */
  ensureOwnerEmailVerification(signal?: AbortSignal): Promise<boolean>;
  isOwnerEmailVerified(signal?: AbortSignal): Promise<boolean>;
  requestPasswordReset(signal?: AbortSignal): Promise<Fields>;
  getPasswordResetStatus(resetId: string, signal?: AbortSignal): Promise<Fields>;
  /** Spends the approval, which is good only once. */
  redeemPasswordReset(resetId: string, signal?: AbortSignal): Promise<unknown>;
}

export const emailRecoveryLink = seam<EmailRecoveryLink>('recovery by e-mail');

const RESET_ID_PATTERN = /^[A-Za-z0-9-]{8,64}$/;
const UNAVAILABLE = 'Email recovery is not available on this install.';

const EMAIL_APPROVAL: RecoveryChannel = {
  name: 'Dunmere email approval',
  mayPromote: false,
  conflict:
    'Owner access changed during recovery. This reset approval was used and cannot be reused. ' +
    'Request a new password reset.',
};

export function isEmailRecoveryUsable(): boolean {
  return emailRecoveryLink.get().isEmailRecoveryAvailable() && findRegisteredOwnerId() !== undefined;
}

export async function requestEmailRecovery(signal?: AbortSignal) {
  const link = requireLink();
  if (!(await ask(link.ensureOwnerEmailVerification(signal)))) {
    return { step: 'verify_email', email_hint: hintAt(getRegisteredOwnerEmail()) };
  }
  if (!findRegisteredOwnerId()) throw new Refusal(409, UNAVAILABLE);
  const { reset_id, expires_at, email_hint } = await ask(link.requestPasswordReset(signal));
  return {
    step: 'reset',
    reset_id: toText(reset_id ?? ''),
    expires_at: textOrNull(expires_at),
    email_hint: textOrNull(email_hint),
  };
}

export async function readEmailVerification(signal?: AbortSignal) {
  return { verified: await ask(requireLink().isOwnerEmailVerified(signal)) };
}

export async function readResetStatus(resetId: unknown, signal?: AbortSignal) {
  const { status } = await ask(requireLink().getPasswordResetStatus(readResetId(resetId), signal));
  return { status: toText(status || 'pending') };
}

/** Everything that can be refused here is refused before the approval is spent. */
export async function completeEmailRecovery(body: Fields, signal?: AbortSignal) {
  const link = requireLink();
  const resetId = readResetId(body.reset_id);
  const password = readNewPassword(body.new_password);
  const ownerId = findRegisteredOwnerId() ?? refuse(404, 'No active owner account matches the registered email.');
  await ask(link.redeemPasswordReset(resetId, signal), 'This reset has not been approved or has expired.');
  applyOwnerRecovery(ownerId, password, EMAIL_APPROVAL);
  return { message: PASSWORD_RESET };
}

function requireLink(): EmailRecoveryLink {
  requireSetupDone();
  const link = emailRecoveryLink.get();
  return isEmailRecoveryUsable() ? link : refuse(409, UNAVAILABLE, { code: 'email_recovery_unavailable' });
}

/** Turns a failed call to the service into a refusal with the till's own message. */
async function ask<T>(call: Promise<T>, conflict = UNAVAILABLE): Promise<T> {
  try {
    return await call;
  } catch (error) {
    const { status } = fieldsOf(error);
    if (status === 429) throw new Refusal(429, 'Too many reset requests. Try again later.');
    if (status === 409) throw new Refusal(409, conflict);
    if (status === 404) throw new Refusal(404, 'Reset request not found.');
    log.error('[Auth] Cloud password recovery error:', error);
    throw new Refusal(502, 'Could not reach Dunmere.');
  }
}

function readResetId(value: unknown): string {
  return typeof value === 'string' && RESET_ID_PATTERN.test(value)
    ? value
    : refuse(400, 'A valid reset_id is required');
}

function hintAt(email: string): string {
  const [local, domain] = email.split('@');
  return local && domain ? `${local[0]}***@${domain}` : '';
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
