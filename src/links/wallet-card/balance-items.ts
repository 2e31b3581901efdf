import type { CustomerRow, WalletCardPhoneTombstoneRow, WalletCardSyncQueueRow } from '../../db/rows/customers.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { parsePhoneE164 } from '../../rules/customers/phones.ts';
import { indexBy } from '../../rules/lists.ts';
import { requireCustomerCode } from '../../shop/customers/card-numbers.ts';
import { parseStorePhone } from '../../shop/customers/records.ts';
import { getStampBalances } from '../../shop/customers/stamps/balances.ts';
import { getWalletBalances } from '../../shop/customers/wallet.ts';
import { getStampSettings } from '../../shop/settings/loyalty.ts';
import { getStoredCountry } from '../../shop/settings/regional.ts';

const MAX_STAMPS = 1_000_000;
const TOMBSTONES_PER_BATCH = 50;

export interface WalletCardBalanceItem {
  phone: string;
  card_code?: string;
  /** All that are not yet redeemed; the card works out gifts and progress itself. */
  stamps: number;
  points: number;
  updated_at: string;
}

/** One item for each phone number, from the customer queued last. Also groups the queue rows by their outcome. */
export function buildWalletCardItems(rows: readonly WalletCardSyncQueueRow[]) {
  const ids = rows.map((row) => row.customer_id);
  const customers = indexBy(
    sql<Pick<CustomerRow, 'id' | 'phone' | 'country_code'>>(
      `SELECT id, phone, country_code FROM customers WHERE id IN ${JSON_LIST}`,
    ).all(JSON.stringify(ids)),
    (customer) => customer.id,
  );
  const country = getStoredCountry();
  const stamps = getStampSettings().enabled ? getStampBalances(ids) : undefined;
  const wallets = getWalletBalances(ids);

  const items = new Map<string, WalletCardBalanceItem>();
  const sentRows: WalletCardSyncQueueRow[] = [];
  const invalidPhone: WalletCardSyncQueueRow[] = [];
  const noPhone: WalletCardSyncQueueRow[] = [];
  for (const row of rows) {
    const customer = customers.get(row.customer_id);
    const phone = parsePhoneE164(customer?.phone, country || customer?.country_code)?.e164;
    if (!phone) {
      (customer?.phone?.trim() ? invalidPhone : noPhone).push(row);
      continue;
    }
    sentRows.push(row);
    const item = {
      phone,
      card_code: requireCustomerCode(row.customer_id),
      stamps: Math.min(stamps?.get(row.customer_id)?.balance ?? 0, MAX_STAMPS),
      points: Math.floor(wallets.get(row.customer_id) ?? 0),
      updated_at: row.queued_at,
    };
    if (item.updated_at > (items.get(phone)?.updated_at ?? '')) items.set(phone, item);
  }
  return { items: [...items.values()], sentRows, invalidPhone, noPhone };
}

export function listOldestTombstones(): WalletCardPhoneTombstoneRow[] {
  return sql<WalletCardPhoneTombstoneRow>('SELECT * FROM wallet_card_phone_tombstones ORDER BY removed_at LIMIT ?').all(
    TOMBSTONES_PER_BATCH,
  );
}

/** Entries that clear the cards of numbers which nobody holds any more. */
export function tombstoneItems(
  tombstones: readonly WalletCardPhoneTombstoneRow[],
  batch: readonly WalletCardBalanceItem[],
): WalletCardBalanceItem[] {
  const inBatch = new Set(batch.map((item) => item.phone));
  // The phone repair leaves a tombstone for a number that it only reformatted, so look for the E.164 form too.
  const isHeld = sqlValue<1>('SELECT 1 FROM customers WHERE phone IN (?, ?)');
  return tombstones.flatMap(({ phone: stored, removed_at }) => {
    const phone = parseStorePhone(stored)?.e164;
    if (!phone || inBatch.has(phone) || isHeld.get(stored, phone)) return [];
    return [{ phone, stamps: 0, points: 0, updated_at: removed_at }];
  });
}

/** A number that was given up again since it was read keeps its tombstone. */
export function removeTombstone(tombstone: WalletCardPhoneTombstoneRow): void {
  sql('DELETE FROM wallet_card_phone_tombstones WHERE phone = @phone AND removed_at = @removed_at').run(tombstone);
}
