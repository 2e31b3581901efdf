import type { CustomerRow } from '../../../db/rows/customers.ts';
import { updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { findCustomerByPhone, insertCustomer, parseStorePhone } from '../records.ts';
import { grantWelcomeBonus } from '../welcome-bonus.ts';

export interface Member {
  id: string;
  name: string;
}

/** Enrols a guest who signed up by themselves. Runs in the caller's transaction. */
export function createOrReactivateCustomer(phoneE164: string, name: string, birthday: string | null): Member {
  const phone = parseStorePhone(phoneE164);
  if (!phone) throw new Error('WhatsApp sender phone could not be parsed');
  const at = now();

  const known = findCustomerByPhone(phone.e164);
  if (known) {
    // A guest who could change a stored birthday could move their birthday gift at will.
    const firstBirthday = birthday && !known.birthday ? { birthday, birthday_set_at: at } : {};
    updateRow<CustomerRow>('customers', known.id, { name, is_active: 1, updated_at: at, ...firstBirthday });
    return { id: known.id, name };
  }

  const id = insertCustomer({ name, phone: phone.e164, country_code: phone.countryCode, birthday }, at);
  grantWelcomeBonus({ id, phone: phone.e164 }, { at, actorUserId: null });
  return { id, name };
}
