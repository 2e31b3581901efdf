import type { CustomerRow } from '../../db/rows/customers.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, isList, parseJson, toNumber } from '../../rules/fields.ts';
import type { PricedLine } from '../orders/line-pricing.ts';

/** Adds what was ordered to the customer's count for each product tag. The till uses these to show their favourites. */
export function syncCustomerTagCounts(customerId: string, lines: readonly PricedLine[]): void {
  const stored = sqlValue<string | null>('SELECT tag_counts FROM customers WHERE id = ?').get(customerId);
  if (stored === undefined) return;
  const counts = new Map(Object.entries(fieldsOf(parseJson(stored))));
  for (const { product, quantity } of lines) {
    const tags = parseJson(product.tags);
    for (const tag of isList(tags) ? tags : []) {
      if (typeof tag === 'string' && tag) counts.set(tag, (toNumber(counts.get(tag)) || 0) + quantity);
    }
  }
  const tag_counts = JSON.stringify(Object.fromEntries(counts));
  updateRow<CustomerRow>('customers', customerId, { tag_counts, updated_at: now() });
}
