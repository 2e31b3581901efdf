import { withTxn } from '../../db/connection.ts';
import { sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { dialCodeFor, type ParsedPhone, parsePhoneE164, stripPhoneDigits } from '../../rules/customers/phones.ts';
import { type Fields, fieldsOf, isList, toNumber, toText, trimmedText } from '../../rules/fields.ts';
import { type Major, roundMajor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { type Change, findCustomerByPhone, insertCustomer, misreadForm, recordCustomerAudit } from './records.ts';
import { addLedgerEntry } from './wallet.ts';
import { rememberedPhones } from './welcome-bonus.ts';

const IMPORT_DESCRIPTION_PREFIX = 'Imported balance';
const MAX_IMPORT_ENTRIES = 5000;
const MAX_SOURCE_LENGTH = 40;
const MAX_NAME_LENGTH = 100;
const HUNDREDTHS = 100;

interface LoyaltyImport {
  /** The other programme's name. */
  source: string;
  entries: unknown[];
  dryRun: boolean;
}

interface ImportedGuest {
  name: string;
  phone: ParsedPhone;
  balance: Major;
}

interface LoyaltyImportResult {
  matched: number;
  created: number;
  credited: number;
  amount: Major;
  alreadyImported: number;
  /** The name, or else the phone, of each rejected entry. */
  invalid: string[];
}

/** Only a `dry_run` of exactly false writes. */
export function readLoyaltyImport({ source, entries, dry_run }: Fields): LoyaltyImport {
  const name = trimmedText(source).slice(0, MAX_SOURCE_LENGTH) || refuse(400, 'source is required');
  if (!isList(entries) || entries.length === 0 || entries.length > MAX_IMPORT_ENTRIES) {
    refuse(400, `entries must be a list of 1 to ${MAX_IMPORT_ENTRIES} guests`);
  }
  return { source: name, entries, dryRun: dry_run !== false };
}

/** Brings guests and their balances over from another programme, each phone number once ever. */
export function importLoyaltyBalances(batch: LoyaltyImport, actorUserId: string | null): LoyaltyImportResult {
  return withTxn(() => {
    const change = { at: now(), actorUserId };
    const { guests, invalid } = readGuests(batch.entries);
    const importedBefore = rememberedPhones(['loyalty_import']);
    const result = { matched: 0, created: 0, credited: 0, amount: 0, alreadyImported: 0, invalid };

    for (const guest of guests) {
      const misread = misreadForm(guest.phone.e164);
      if (importedBefore.has(guest.phone.e164) || importedBefore.has(misread)) {
        result.alreadyImported += 1;
        if (!batch.dryRun) correctPhone(misread, guest.phone, batch.source, change);
        continue;
      }
      const known = findCustomerByPhone(guest.phone.e164);
      result[known ? 'matched' : 'created'] += 1;
      if (guest.balance > 0) result.credited += 1;
      result.amount = roundMajor(result.amount + guest.balance, HUNDREDTHS);
      if (!batch.dryRun) storeGuest(guest, known?.id, batch.source, change);
    }
    return result;
  });
}

/**
 * So that messages reach the guest. A foreign number is left alone: the stored one may be a landline that is right, and
 * the list has lost its zero. If somebody else has the right number by now, staff must decide.
 */
function correctPhone(misread: string, { e164, countryCode }: ParsedPhone, source: string, change: Change): void {
  if (countryCode !== dialCodeFor(getStoredCountry())) return;
  const corrected = sqlValue<string>(
    `UPDATE customers SET phone = @e164, updated_at = @at WHERE phone_digits = @misread AND phone_digits != ''
       AND NOT EXISTS (SELECT 1 FROM customers WHERE phone_digits = @right AND phone_digits != '')
     RETURNING id`,
  );
  const id = corrected.get({ e164, at: change.at, misread: stripPhoneDigits(misread), right: stripPhoneDigits(e164) });
  if (id) recordCustomerAudit(id, 'loyalty_import', { phone: e164, amount: 0, source }, change);
}

function readGuests(entries: unknown[]): { guests: ImportedGuest[]; invalid: string[] } {
  const country = getStoredCountry();
  const guests = new Map<string, ImportedGuest>();
  const invalid: string[] = [];
  for (const entry of entries.map(fieldsOf)) {
    const name = toText(entry.name ?? '')
      .trim()
      .slice(0, MAX_NAME_LENGTH);
    const phoneText = toText(entry.phone ?? '');
    const phone = parsePhoneE164(phoneText, country);
    const balance = roundMajor(toNumber(entry.balance), HUNDREDTHS);
    if (name && phone && Number.isFinite(balance) && balance >= 0 && !guests.has(phone.e164)) {
      guests.set(phone.e164, { name, phone, balance });
    } else {
      invalid.push(name || phoneText);
    }
  }
  return { guests: [...guests.values()], invalid };
}

function storeGuest(
  { name, phone, balance }: ImportedGuest,
  knownId: string | undefined,
  source: string,
  change: Change,
) {
  const id = knownId ?? insertCustomer({ name, phone: phone.e164, country_code: phone.countryCode }, change.at);
  if (balance > 0) {
    const description = `${IMPORT_DESCRIPTION_PREFIX} (${source})`;
    addLedgerEntry({ customer_id: id, bill_id: null, type: 'credit', amount: balance, description }, change.at);
  }
  // Also for an empty balance: the number now counts as imported, and as having had its welcome bonus.
  recordCustomerAudit(id, 'loyalty_import', { phone: phone.e164, amount: balance, source }, change);
}
