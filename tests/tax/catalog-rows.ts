import type { ProductRow } from '../../src/db/rows/catalog.ts';
import { insertRow, sqlValue } from '../../src/db/sql.ts';

/** Writes the row directly, so that a test can also hold a category that the catalog would refuse. */
export function storeProduct(id: string, price: number, fields: Partial<ProductRow> = {}): void {
  insertRow<ProductRow>('products', { id, name: id, price, ...fields });
}

export function categoryOfProduct(id: string): string | null | undefined {
  return sqlValue<string | null>('SELECT tax_category_id FROM products WHERE id = ?').get(id);
}
