import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { MAX_BODY_CHARS } from '../../rules/whatsapp/message-text.ts';
import { readRecipient } from '../reports/recipient.ts';
import { findClosure, readClosureId } from './closure-store.ts';

/** Checks a request to send a day close's summary to a phone. The till composes the text. */
export function readZReportMessage(rawId: string, { phone_e164, body }: Fields): { phoneE164: string; body: string } {
  const id = readClosureId(rawId, 'Invalid cash close id');
  const phoneE164 = readRecipient(phone_e164);
  if (typeof body !== 'string' || !body.trim() || body.length > MAX_BODY_CHARS) {
    refuse(400, `body must be a non-empty string of at most ${MAX_BODY_CHARS} characters`, {
      reason: 'invalid_body',
    });
  }
  if (findClosure(id)?.scope !== 'day') refuse(404, 'Cash close not found');
  return { phoneE164, body };
}
