/*
 * Builds payment_transaction_refs, which ties a payment reference to the bill that used it, and
 * switches its key between method plus transaction id and transaction id alone. References come
 * from the payment JSON on bills, read in id order, so the lowest bill id claims one first. A
 * claim by another bill is recorded in payment_transaction_ref_conflicts. Each change of key goes
 * through rebuildTable, after which the bill index is created again.
 */
import type { Database } from 'better-sqlite3';
import { parseJson } from '../../../rules/fields.ts';
import { now } from '../../timestamps.ts';
import { rebuildTable } from '../schema-edits.ts';
import { objectsOf, textOf } from '../stored-json.ts';

interface Reference {
  method: string;
  transaction_id: string;
  bill_id: string;
  created_at: string;
}

/**
 * Two methods may share a transaction id under this key, but one method cannot hold the same id
 * twice.
 */
const REFS_BY_METHOD = `
    method TEXT NOT NULL,
    transaction_id TEXT NOT NULL,
    bill_id TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (method, transaction_id)`;

/**
 * One row per transaction id whatever the method, so 'card' with T1 and 'cash' with T1 cannot both
 * be kept.
 */
const REFS_BY_TRANSACTION = `
    transaction_id TEXT PRIMARY KEY,
    method TEXT NOT NULL,
    bill_id TEXT NOT NULL,
    created_at TEXT NOT NULL`;

const REFS_INDEX = `
  CREATE INDEX IF NOT EXISTS idx_payment_transaction_refs_bill ON payment_transaction_refs (bill_id);
`;

/**
 * There is no unique key, so one clash can be recorded more than once: createPaymentReferences and
 * keyReferencesByMethod both read the bills and can both report it.
 */
const CONFLICTS = `
  CREATE TABLE IF NOT EXISTS payment_transaction_ref_conflicts (
    method TEXT NOT NULL,
    transaction_id TEXT NOT NULL,
    bill_id TEXT NOT NULL,
    created_at TEXT NOT NULL,
    detected_at TEXT NOT NULL
  );
`;

const INSERT_CONFLICT = `
  INSERT INTO payment_transaction_ref_conflicts (method, transaction_id, bill_id, created_at, detected_at)
  VALUES (@method, @transaction_id, @bill_id, @created_at, @detected_at)`;

/**
 * The table name is spliced into the SQL, so it must come from code. The values are bound.
 */
const insertReference = (table: string) => `
  INSERT OR IGNORE INTO ${table} (method, transaction_id, bill_id, created_at)
  VALUES (@method, @transaction_id, @bill_id, @created_at)`;

/** A reference stays with the first bill that used it; a later bill is recorded with the time of that first use. */
export function createPaymentReferences(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS payment_transaction_refs (${REFS_BY_METHOD}); ${REFS_INDEX} ${CONFLICTS}`);
  const detected_at = now();
  const keep = db.prepare(insertReference('payment_transaction_refs'));
  const recordConflict = db.prepare(INSERT_CONFLICT);
  const seen = new Map<string, Reference>();
  for (const reference of referencesOnBills(db, detected_at)) {
    // The NUL character separates the parts, so 'ab' with 'c' and 'a' with 'bc' give different
    // keys.
    const key = `${reference.method}\0${reference.transaction_id}`;
    const earlier = seen.get(key);
    // If bills 1 and 2 both carry 'card' with T1, bill 1 takes the reference and bill 2 is
    // recorded as a conflict. The same reference repeated within bill 1 is no conflict.
    if (earlier && earlier.bill_id !== reference.bill_id) {
      recordConflict.run({ ...reference, created_at: earlier.created_at, detected_at });
    } else {
      seen.set(key, reference);
    }
    // This runs for conflicting references too; OR IGNORE drops them because the earlier bill
    // already holds the key.
    keep.run(reference);
  }
}

/**
 * Narrows the key to the transaction id. Every row whose transaction id occurs more than once is
 * first copied to the conflicts table, including the one that will survive, because the rebuild
 * keeps a single row per id.
 */
export function keyReferencesByTransaction(db: Database): void {
  db.exec(CONFLICTS);
  db.prepare(
    `INSERT INTO payment_transaction_ref_conflicts (method, transaction_id, bill_id, created_at, detected_at)
     SELECT method, transaction_id, bill_id, created_at, ? FROM payment_transaction_refs
     WHERE transaction_id IN (SELECT transaction_id FROM payment_transaction_refs GROUP BY 1 HAVING COUNT(*) > 1)`,
  ).run(now());
  // Rows go in by created_at and then bill_id, so OR IGNORE keeps the earliest. bill_id is text,
  // so on equal times '10' comes before '9'.
  rebuildTable(db, 'payment_transaction_refs', REFS_BY_TRANSACTION, (rebuilt) =>
    db.exec(`
      INSERT OR IGNORE INTO ${rebuilt} (transaction_id, method, bill_id, created_at)
      SELECT transaction_id, method, bill_id, created_at FROM payment_transaction_refs ORDER BY created_at, bill_id`),
  );
  db.exec(REFS_INDEX);
}

/** Reads the bills again, to recover the references that were dropped while the key was the transaction id alone. */
export function keyReferencesByMethod(db: Database): void {
  const detected_at = now();
  const stored = db.prepare<[], Reference>('SELECT * FROM payment_transaction_refs').all();
  rebuildTable(db, 'payment_transaction_refs', REFS_BY_METHOD, (rebuilt) => {
    const heldByAnotherBill = db.prepare(
      `SELECT 1 FROM ${rebuilt} WHERE method = @method AND transaction_id = @transaction_id AND bill_id != @bill_id`,
    );
    const keep = db.prepare(insertReference(rebuilt));
    // The conflicts table must already exist here, since preparing a statement against a missing
    // table throws.
    const recordConflict = db.prepare(INSERT_CONFLICT);
    // Stored rows come first, so a bill that already holds a reference keeps it and the bills only
    // add what is missing. If bill 1 holds 'card' with T1, a 'cash' T1 on bill 2 gets its own row,
    // while a 'card' T1 on bill 3 becomes a conflict.
    for (const reference of [...stored, ...referencesOnBills(db, detected_at)]) {
      if (heldByAnotherBill.get(reference)) recordConflict.run({ ...reference, detected_at });
      else keep.run(reference);
    }
  });
  db.exec(REFS_INDEX);
}

/**
 * Gives one entry per payment line that has a string method and a transaction id that is not
 * blank. The id is trimmed only for that test and stored as written, so ' T1' and 'T1' count as
 * different references. Lines without a usable timestamp get fallbackTime.
 */
function referencesOnBills(db: Database, fallbackTime: string): Reference[] {
  const references: Reference[] = [];
  for (const bill of billsWithPayments(db)) {
    for (const { method, transaction_id, timestamp } of objectsOf(parseJson(bill.payment_details))) {
      if (typeof method !== 'string' || typeof transaction_id !== 'string' || transaction_id.trim() === '') continue;
      references.push({
        method,
        transaction_id,
        bill_id: String(bill.id),
        created_at: textOf(timestamp) || fallbackTime,
      });
    }
  }
  return references;
}

/**
 * The order by id decides which bill claims a shared reference. Loading all rows at once lets
 * createPaymentMethods update bills inside its loop, which better-sqlite3 would refuse while an
 * iterator was open.
 */
export function billsWithPayments(db: Database): { id: number; payment_details: string }[] {
  return db
    .prepare<[], { id: number; payment_details: string }>(
      'SELECT id, payment_details FROM bills WHERE payment_details IS NOT NULL ORDER BY id',
    )
    .all();
}
