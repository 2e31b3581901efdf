import { randomInt } from 'node:crypto';
import type { CustomerRow } from '../../db/rows/customers.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { qrCardPng } from '../../platform/qr-code.ts';
import { CARD_NUMBER_COUNT, cardNumberOf } from '../../rules/customers/card-numbers.ts';
import { refuse } from '../../rules/refusal.ts';

const MAX_DRAWS = 50;

/**
 * A number that no customer holds and no barcode equals, since the till reads a scan as a barcode first.
 * Store it in the same synchronous step.
 */
export function generateCustomerCode(): string {
  const taken = sqlValue<1>(
    `SELECT 1 FROM customers WHERE loyalty_code = @code
     UNION ALL SELECT 1 FROM products WHERE barcode = @code
     UNION ALL SELECT 1 FROM product_variants WHERE barcode = @code`,
  );
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    const code = cardNumberOf(randomInt(CARD_NUMBER_COUNT));
    if (!taken.get({ code })) return code;
  }
  throw new Error('Could not allocate a free customer card number');
}

/** The customer's card number, assigned now if they have none yet. Null when there is no such customer. */
export function ensureCustomerCode(customerId: string): string | null {
  const stored = sqlValue<string | null>('SELECT loyalty_code FROM customers WHERE id = ?').get(customerId);
  if (stored === undefined) return null;
  if (stored) return stored;
  const code = generateCustomerCode();
  sql('UPDATE customers SET loyalty_code = ? WHERE id = ?').run(code, customerId);
  return code;
}

export function requireCustomerCode(customerId: string): string {
  return ensureCustomerCode(customerId) ?? refuse(404, 'Customer not found');
}

export function findActiveCustomerByCode(code: string): CustomerRow | undefined {
  return sql<CustomerRow>('SELECT * FROM customers WHERE loyalty_code = ? AND COALESCE(is_active, 1) = 1').get(code);
}

/** The card's QR code as a PNG data URL. */
async function customerCardQrPng(code: string): Promise<string> {
  return `data:image/png;base64,${(await qrCardPng(code)).toString('base64')}`;
}

export async function getCustomerCard(customerId: string) {
  const code = requireCustomerCode(customerId);
  return { code, qr: await customerCardQrPng(code) };
}
