/** Gives products and add-ons the default category of a pack that has just come into force. */
import { JSON_LIST, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { TaxPack } from '../../rules/tax/pack.ts';

const UNCATEGORISED = "COALESCE(tax_category_id, '') = ''";
const UNKNOWN_TO_PACK = `tax_category_id <> '' AND tax_category_id NOT IN ${JSON_LIST}`;

function assignDefaults({ defaultCategories }: TaxPack, condition: string, ...values: string[]) {
  const products = sql(
    `UPDATE products SET tax_category_id = ?, updated_at = ? WHERE deleted_at IS NULL AND ${condition}`,
  ).run(defaultCategories.product ?? null, now(), ...values);
  const addons = sql(`UPDATE addons SET tax_category_id = ? WHERE ${condition}`).run(
    defaultCategories.addon ?? null,
    ...values,
  );
  return { product: products.changes, addon: addons.changes };
}

export function categoriseUncategorised(pack: TaxPack): void {
  assignDefaults(pack, UNCATEGORISED);
}

/** Gives the default category to products and add-ons whose category the pack lacks, and counts each kind. */
export function replaceUnknownCategories(pack: TaxPack): { product: number; addon: number } {
  return assignDefaults(pack, UNKNOWN_TO_PACK, JSON.stringify(pack.categories.map(({ id }) => id)));
}
