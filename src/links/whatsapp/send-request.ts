export interface WhatsAppSendRequest {
  readonly phoneE164: string;
  /** The caption when there is an image. */
  readonly body: string;
  readonly billId?: number | null;
  readonly customerId?: string | null;
  readonly kind: string;
  /** A member of staff, a rule's creator tag, or nobody for the sign-up bot. */
  readonly userId: string | null;
  /** The message answers a conversation that the customer started. */
  readonly replyToInbound?: boolean;
  /** PNG bytes. */
  readonly image?: Buffer;
  /** A row to send on, in place of a new one. */
  readonly preclaimedMessageId?: number;
  readonly signal?: AbortSignal;
}

/** Has a message id from the moment that there is a row. */
export interface SendFailure {
  readonly ok: false;
  readonly messageId?: number;
  readonly error: string;
  readonly reason: string;
}

/** `ok` means handed to WhatsApp. Delivery is followed on the row. */
export type WhatsAppSendResult = { readonly ok: true; readonly messageId: number } | SendFailure;

const REFUSALS = {
  feature_off: 'WhatsApp is not enabled.',
  no_phone: 'Phone number required.',
  blocked: 'This number asked to stop receiving messages.',
  quiet_hours: 'Automated messages are paused during quiet hours.',
  weekly_cap: 'Weekly automated message limit reached for this customer.',
  not_connected: 'Mirel is not connected to WhatsApp.',
  not_on_whatsapp: 'This phone is not registered on WhatsApp.',
  cooldown: 'Send is temporarily paused.',
  rate_limited: 'Rate limit reached for this number.',
} as const;

/** Refusals that would also apply to every other recipient, so a series of sends stops at the first one. */
export const STOP_REASONS = ['quiet_hours', 'cooldown', 'feature_off', 'not_connected'] as const;

export const SHUTTING_DOWN = failure('send_failed', 'WhatsApp is shutting down.');

export function failure(reason: string, error: string): SendFailure {
  return { ok: false, error, reason };
}

export function refusal(reason: keyof typeof REFUSALS): SendFailure {
  return failure(reason, REFUSALS[reason]);
}

export function sendFailed(error: unknown, fallback = 'Send failed'): SendFailure {
  return failure('send_failed', (error instanceof Error && error.message) || fallback);
}
