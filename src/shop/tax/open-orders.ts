/** An order keeps the tax categories of its charges, but every change taxes them again under the pack in force. */
import { JSON_LIST, sql } from '../../db/sql.ts';
import { OPEN_ORDER_STATUSES } from '../../rules/orders/item-statuses.ts';
import { CHARGE_KINDS, type TaxPack } from '../../rules/tax/pack.ts';

/** Gives each charge whose category the pack lacks the default of its kind. Amounts stay until the order changes. */
export function resetUnknownChargeCategories({ categories, defaultCategories }: TaxPack): void {
  const known = JSON.stringify(categories.map(({ id }) => id));
  for (const kind of CHARGE_KINDS) {
    const column = `${kind}_tax_category_id`;
    sql(
      `UPDATE orders SET ${column} = ? WHERE status IN ${JSON_LIST} AND ${column} <> '' AND ${column} NOT IN ${JSON_LIST}`,
    ).run(defaultCategories[kind] ?? null, JSON.stringify(OPEN_ORDER_STATUSES), known);
  }
}
