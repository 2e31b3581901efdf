import { sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { stripPhoneDigits } from '../../rules/customers/phones.ts';
import { invalidPhonePredicate, parseStorePhone } from './records.ts';

/** SQLite accepts NULL in a text primary key, so old data can hold such rows. Gives how many there were. */
export function removeCustomersWithoutId(): number {
  return sql('DELETE FROM customers WHERE id IS NULL').run().changes;
}

/** Rewrites old phone forms to E.164, row by row: of two forms of one number, the second is left as conflicted. */
export function repairCustomerPhones() {
  const rows = sql<{ rowid: number; phone: string }>(
    `SELECT rowid, phone FROM customers WHERE ${invalidPhonePredicate} ORDER BY rowid`,
  ).all();
  const heldByAnother = sqlValue<1>(
    "SELECT 1 FROM customers WHERE phone_digits = ? AND phone_digits != '' AND rowid != ?",
  );
  const rewrite = sql('UPDATE customers SET phone = ?, country_code = ?, updated_at = ? WHERE rowid = ?');

  const counts = { totalScanned: rows.length, normalizedCount: 0, unparseableCount: 0, conflictedCount: 0 };
  for (const row of rows) {
    const phone = parseStorePhone(row.phone);
    if (!phone) counts.unparseableCount += 1;
    else if (heldByAnother.get(stripPhoneDigits(phone.e164), row.rowid)) counts.conflictedCount += 1;
    else counts.normalizedCount += rewrite.run(phone.e164, phone.countryCode, now(), row.rowid).changes;
  }
  return counts;
}
