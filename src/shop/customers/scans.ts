import type { CustomerRow, CustomerScanRow } from '../../db/rows/customers.ts';
import { insertRow, one, sql, sqlValue } from '../../db/sql.ts';
import { ago, now } from '../../db/timestamps.ts';
import { normalizeCustomerCode } from '../../rules/customers/card-numbers.ts';
import { type Fields, isOneOf, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { findActiveCustomerByCode } from './card-numbers.ts';
import { parseCustomer } from './records.ts';

const SCAN_SOURCES = ['scanner', 'manual'] as const;

/** A scanner's double read, or a card shown twice at one visit, counts once. */
const SCAN_DEDUP_SECONDS = 120;

/** Identifies a guest by a scanned or typed card, and logs the scan. */
export function scanCard({ code, source = 'scanner' }: Fields, actorUserId: string | null) {
  if (!isOneOf(SCAN_SOURCES, source)) refuse(400, 'source must be scanner or manual');
  const cardNumber = normalizeCustomerCode(code);
  const customer = cardNumber
    ? (findActiveCustomerByCode(cardNumber) ?? refuse(404, 'No customer has this card', { code: 'CARD_NOT_FOUND' }))
    : (findCustomerByWalletSerial(code) ?? refuse(400, 'Not a customer card number', { code: 'CARD_CODE_INVALID' }));
  recordCustomerScan(customer.id, source, actorUserId);
  return parseCustomer(customer);
}

/** A wallet pass shows its own serial until the till's card number has reached it. */
function findCustomerByWalletSerial(scanned: unknown): CustomerRow | undefined {
  const serial = toText(scanned).trim().toUpperCase();
  if (!/^[0-9A-Z]{16}$/.test(serial)) return undefined;
  return sql<CustomerRow>(
    `SELECT c.* FROM wallet_card_passes p JOIN customers c ON c.id = p.customer_id
     WHERE p.serial = ? AND COALESCE(c.is_active, 1) = 1`,
  ).get(serial);
}

function recordCustomerScan(customerId: string, source: string, actorUserId: string | null): void {
  const since = ago(SCAN_DEDUP_SECONDS * 1000);
  const recent = sqlValue<1>('SELECT 1 FROM customer_scans WHERE customer_id = ? AND created_at >= ?');
  if (recent.get(customerId, since)) return;
  insertRow<CustomerScanRow>('customer_scans', {
    customer_id: customerId,
    source,
    actor_user_id: actorUserId,
    created_at: now(),
  });
}

/** The scans from `start` up to, but not including, `end`. */
export function getScanSummary(start: string, end: string) {
  return one(
    sql<{ scans: number; customersScanned: number }>(
      `SELECT COUNT(*) AS scans, COUNT(DISTINCT customer_id) AS customersScanned
       FROM customer_scans WHERE created_at >= ? AND created_at < ?`,
    ).get(start, end),
  );
}
