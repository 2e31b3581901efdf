import type { Database } from 'better-sqlite3';
import { type ParsedPhone, parsePhoneE164, stripPhoneDigits } from '../../../rules/customers/phones.ts';
import { groupBy } from '../../../rules/lists.ts';
import { now } from '../../timestamps.ts';
import { addColumns } from '../schema-edits.ts';
import { readSetting } from '../setting-edits.ts';
import { stepLog } from '../step-log.ts';

// Customers are addressed by row id here, because old files hold some whose id is NULL.

interface StoredPhone {
  row: number;
  id: string | null;
  phone: string;
}

const MERGED_FIELDS = ['email', 'address', 'notes', 'country_code'] as const;
type MergeCandidate = StoredPhone & { phone_digits: string } & Record<(typeof MERGED_FIELDS)[number], string | null>;

const UNIQUE_PHONE_INDEX = `
  CREATE UNIQUE INDEX IF NOT EXISTS idx_customers_phone_digits_unique ON customers (phone_digits)
    WHERE phone_digits IS NOT NULL AND phone_digits != '';
`;

export function addPhoneDigits(db: Database): void {
  addColumns(db, 'customers', {
    phone_digits: `TEXT GENERATED ALWAYS AS (
      CASE WHEN phone IS NULL THEN NULL
      ELSE REPLACE(REPLACE(REPLACE(REPLACE(REPLACE(REPLACE(phone, '+', ''), ' ', ''), '-', ''), '(', ''), ')', ''), '.', '')
      END) VIRTUAL`,
  });
}

export function normalizePhonesAndMergeCustomers(db: Database): void {
  addColumns(db, 'customers', { country_code: "TEXT DEFAULT '+91'" });
  // Until the merge, two customers may hold one number.
  db.exec('DROP INDEX IF EXISTS idx_customers_phone_digits_unique');
  let normalized = 0;
  let unparseable = 0;
  for (const { row, id, phone, parsed } of parseStoredPhones(db)) {
    if (parsed) {
      storePhone(db, row, parsed);
      normalized++;
    } else {
      stepLog.debug(`[MIGRATION v23] unparseable: ${id} ${phone}`);
      unparseable++;
    }
  }
  stepLog.info(`[MIGRATION v23] normalized: ${normalized}, unparseable: ${unparseable}`);
  mergeCustomersSharingANumber(db);
  db.exec(UNIQUE_PHONE_INDEX);
  reportRawPhones(db);
}

/** No customers are merged here: a number that would become the same as another customer's is left unchanged. */
export function normalizeRemainingPhones(db: Database): void {
  const otherHolder = db.prepare(
    "SELECT 1 FROM customers WHERE phone_digits = ? AND phone_digits != '' AND rowid != ?",
  );
  let normalized = 0;
  let unparseable = 0;
  for (const { row, phone, parsed } of parseStoredPhones(db)) {
    if (parsed?.e164 === phone) continue;
    if (parsed && !otherHolder.get(stripPhoneDigits(parsed.e164), row)) {
      storePhone(db, row, parsed);
      normalized++;
    } else {
      unparseable++;
    }
  }
  stepLog.info(`[MIGRATION v24] normalized: ${normalized}, unparseable: ${unparseable}`);
}

function parseStoredPhones(db: Database): (StoredPhone & { parsed: ParsedPhone | null })[] {
  // Stores that entered numbers before there was a store country were Indian ones.
  const country = readSetting(db, 'country') || 'IN';
  return db
    .prepare<[], StoredPhone>("SELECT rowid AS row, id, phone FROM customers WHERE phone != ''")
    .all()
    .map((customer) => ({ ...customer, parsed: parsePhoneE164(customer.phone, country) }));
}

function storePhone(db: Database, row: number, { e164, countryCode }: ParsedPhone): void {
  db.prepare('UPDATE customers SET phone = ?, country_code = ? WHERE rowid = ?').run(e164, countryCode, row);
}

/** No index finds a customer's orders and bills yet, so those of all merged customers move in one scan of each table. */
function mergeCustomersSharingANumber(db: Database): void {
  // A row without an id goes last: as the survivor it would leave the others' orders and bonuses with no owner.
  const sharers = db
    .prepare<[], MergeCandidate>(
      `SELECT rowid AS row, id, phone, phone_digits, email, address, notes, country_code FROM customers
       WHERE phone_digits IN (
         SELECT phone_digits FROM customers WHERE phone_digits != '' GROUP BY 1 HAVING COUNT(*) > 1)
       ORDER BY phone_digits, id IS NULL, created_at, id`,
    )
    .all();
  db.exec('CREATE TEMP TABLE merged_customers (id TEXT PRIMARY KEY, survivor_id TEXT)');
  let merged = 0;
  for (const [survivor, ...duplicates] of groupBy(sharers, ({ phone_digits }) => phone_digits).values()) {
    if (survivor) absorb(db, survivor, duplicates);
    merged += duplicates.length;
  }
  // Old files may lack one of these columns, which matters only when there is something to move.
  for (const table of merged > 0 ? ['orders', 'bills', 'held_orders', 'loyalty_ledger'] : []) {
    db.exec(`
      UPDATE ${table} SET customer_id = (SELECT survivor_id FROM merged_customers WHERE id = customer_id)
      WHERE customer_id IN (SELECT id FROM merged_customers)`);
  }
  db.exec('DROP TABLE temp.merged_customers');
  stepLog.info(`[MIGRATION v23] merged ${merged} duplicate customer(s)`);
}

function absorb(db: Database, survivor: MergeCandidate, duplicates: MergeCandidate[]): void {
  const values = MERGED_FIELDS.map(
    (field) => [survivor, ...duplicates].find((customer) => customer[field])?.[field] ?? survivor[field],
  );
  db.prepare(
    'UPDATE customers SET email = ?, address = ?, notes = ?, country_code = ?, updated_at = ? WHERE rowid = ?',
  ).run(...values, now(), survivor.row);
  for (const { row, id } of duplicates) {
    db.prepare('INSERT INTO merged_customers VALUES (?, ?)').run(id, survivor.id);
    db.prepare('DELETE FROM customers WHERE rowid = ?').run(row);
  }
  const ids = duplicates.map(({ id }) => id).join(',');
  stepLog.debug(`[MIGRATION v23] merged ${ids} → ${survivor.id} (phone: ${survivor.phone})`);
}

function reportRawPhones(db: Database): void {
  const count = (query: string) => Number(db.prepare(query).pluck().get());
  const total = count('SELECT COUNT(*) FROM customers');
  const raw = count("SELECT COUNT(*) FROM customers WHERE phone != '' AND phone NOT LIKE '+%'");
  stepLog.info(`[MIGRATION v23] verification: ${total} customers, ${raw} still non-E.164`);
  if (raw > 0) stepLog.warn(`[MIGRATION v23] WARNING: ${raw} customers have unparseable phones (preserved as raw)`);
}
