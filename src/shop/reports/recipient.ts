import { parsePhoneE164 } from '../../rules/customers/phones.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';

/** The number to which a report is sent, in E.164 form. A national one is read by the store's country. */
export function readRecipient(phone: unknown): string {
  if (typeof phone !== 'string' || !phone) refuse(400, 'phone_e164 required', { reason: 'phone_required' });
  const parsed = parsePhoneE164(phone, getStoredCountry());
  return parsed?.e164 ?? refuse(400, 'Valid phone_e164 required', { reason: 'invalid_phone' });
}
