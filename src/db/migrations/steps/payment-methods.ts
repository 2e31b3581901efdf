/*
 * Creates the payment method tables and ties UPI payments already stored on bills to a row in
 * payment_methods. Payments are kept as JSON, so each bill is parsed, its UPI lines are changed
 * and the whole text is written back. The id of the method then becomes part of the key in
 * payment_transaction_refs, a table that must exist once a UPI payment is found.
 */
import type { Database } from 'better-sqlite3';
import { parseJson } from '../../../rules/fields.ts';
import { now } from '../../timestamps.ts';
import { objectsOf, textOf } from '../stored-json.ts';
import { billsWithPayments } from './payment-references.ts';

const PAYMENT_METHODS = `
  CREATE TABLE IF NOT EXISTS payment_methods (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL COLLATE NOCASE UNIQUE,
    is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_payment_methods_active_sort ON payment_methods (is_active, sort_order, id);
  CREATE TABLE IF NOT EXISTS payment_method_merges (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    source_name TEXT NOT NULL,
    target_name TEXT NOT NULL,
    affected_payments INTEGER NOT NULL DEFAULT 0,
    merged_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

/** UPI stopped being a built-in tender: a store that has used it keeps it as a method of its own. */
export function createPaymentMethods(db: Database): void {
  db.exec(PAYMENT_METHODS);
  const store = db.prepare('UPDATE bills SET payment_details = ? WHERE id = ?');
  // Stays undefined until the first UPI line turns up, so a store that never took UPI gets no such
  // method.
  let upiId: number | undefined;
  for (const bill of billsWithPayments(db)) {
    const payments = parseJson(bill.payment_details);
    const upiLines = objectsOf(payments).filter((line) => textOf(line.method).toLowerCase() === 'upi');
    if (upiLines.length === 0) continue;
    upiId ??= ensureUpiMethod(db);
    // This relies on objectsOf handing back the objects held inside payments, because payments is
    // what gets written below.
    for (const line of upiLines) Object.assign(line, { method: 'UPI', payment_method_id: upiId });
    store.run(JSON.stringify(payments), bill.id);
  }
  // With upiId 3, references under 'UPI' or 'upi' move to 'custom:3'. OR IGNORE skips a row whose
  // new key is already taken.
  if (upiId === undefined) return;
  // References are looked up by the method's key. Left under the old one, each could settle a second bill.
  db.prepare("UPDATE OR IGNORE payment_transaction_refs SET method = ? WHERE LOWER(method) = 'upi'").run(
    `custom:${upiId}`,
  );
}

/**
 * The name column is unique without regard to case. If the store already has a method called
 * 'upi', the insert is ignored and the select returns that row's id, with its spelling, active
 * flag and sort order untouched.
 */
function ensureUpiMethod(db: Database): number {
  db.prepare(
    `INSERT OR IGNORE INTO payment_methods (name, is_active, sort_order, created_at, updated_at)
     VALUES ('UPI', 1, 10, @at, @at)`,
  ).run({ at: now() });
  return Number(db.prepare("SELECT id FROM payment_methods WHERE name = 'UPI' COLLATE NOCASE").pluck().get());
}
