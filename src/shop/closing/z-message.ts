import type { Fields } from '../../rules/fields.ts';
import { MAX_REPORT_MESSAGE_CHARS } from '../../rules/message-text.ts';
import { parsePhoneE164 } from '../../rules/phones.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { findClosure } from './closure-store.ts';

/** Checks a request to send a day close's summary to a phone. The till composes the text. */
export function readZReportMessage(rawId: string, { phone_e164, body }: Fields): { phoneE164: string; body: string } {
  const id = Number(rawId);
  if (!Number.isSafeInteger(id) || id < 1) refuse(400, 'Invalid cash close id');
  if (typeof phone_e164 !== 'string' || !phone_e164) refuse(400, 'phone_e164 required', { reason: 'phone_required' });
  const phone =
    parsePhoneE164(phone_e164, getStoredCountry()) ??
    refuse(400, 'Valid phone_e164 required', { reason: 'invalid_phone' });
  if (typeof body !== 'string' || !body.trim() || body.length > MAX_REPORT_MESSAGE_CHARS) {
    refuse(400, `body must be a non-empty string of at most ${MAX_REPORT_MESSAGE_CHARS} characters`, {
      reason: 'invalid_body',
    });
  }
  if (findClosure(id)?.scope !== 'day') refuse(404, 'Cash close not found');
  return { phoneE164: phone.e164, body };
}
