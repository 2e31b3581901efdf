import { sqlValue } from '../../db/sql.ts';

/**
 * Which of these expenses paid for stock: those of deliveries and consignment settlements, and whatever replaced one.
 * Stock comes off profit as ingredient cost when it is sold, and must not come off a second time as an expense.
 */
export function stockExpenseIds(expenses: readonly { readonly id: string }[]): Set<string> {
  const ids = sqlValue<string>(`
    WITH RECURSIVE lineage (id, ancestor) AS (
      SELECT value, value FROM json_each(?)
      UNION SELECT lineage.id, e.replaces_expense_id FROM lineage JOIN expenses e ON e.id = lineage.ancestor
      WHERE e.replaces_expense_id IS NOT NULL)
    SELECT id FROM lineage
    WHERE ancestor IN (SELECT expense_id FROM purchase_receipts UNION ALL SELECT expense_id FROM consignment_settlements)`);
  return new Set(ids.all(JSON.stringify(expenses.map(({ id }) => id))));
}
