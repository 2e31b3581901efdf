/** The record from which a Z is printed: the stored close, and four sections that are read anew for each print. */
import type { CashClosureRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { refuse } from '../../rules/refusal.ts';
import { hasPermission } from '../identity/authorization.ts';
import { shiftPayForSession } from '../payroll/payroll.ts';
import { dayProfitForClosure } from '../reports/closure-profit.ts';
import { closerName, findClosure, storedList } from './closure-store.ts';
import { closureItemsSold, shiftOfClosure } from './items-sold.ts';
import { optionalSection } from './optional-section.ts';

export function requirePrintableClosure(rawId: string, viewerId: string): CashClosureRow {
  const id = Number(rawId);
  // Refuses 'abc', '1.5' and '0' before anything is looked up.
  if (!Number.isInteger(id) || id < 1) refuse(400, 'id must be a positive integer');
  const closure = findClosure(id) ?? refuse(404, 'Cash closure not found');
  // Only a shift's close is exempt; a closure of any other scope needs the permission.
  if (closure.scope !== 'session' && !hasPermission(viewerId, 'cash.day-close')) {
    refuse(403, 'Day-close permission is required to print day-close reports');
  }
  return closure;
}

/**
 * Takes the closure as already checked and looks at the viewer only for staff pay. The stored row
 * is spread first, so the lists read from it replace its fields of the same name. An optional
 * section that fails leaves an empty list or null, and the rest still prints.
 */
export function shapeZReportSnapshot(closure: CashClosureRow, isReprint: boolean, viewerId: string) {
  const skipped = (label: string) => `[CashClosures] Z ${label} section skipped:`;
  return {
    ...closure,
    closed_by_name: closerName(closure),
    payment_methods: storedList(closure, 'payment_methods'),
    staff_sales: storedList(closure, 'staff_sales'),
    tax_components: storedList(closure, 'tax_components'),
    cash_movements: storedList(closure, 'cash_movements'),
    items_sold: optionalSection(skipped('items sold'), [], () => closureItemsSold(closure)),
    stock_left: optionalSection(skipped('stock'), [], trackedStockLeft),
    staff_pay: optionalSection(skipped('staff pay'), null, () => closureStaffPay(closure, viewerId)),
    day_profit: optionalSection(skipped('day profit'), null, () => dayProfitForClosure(closure)),
    __isReprint: isReprint,
  };
}

/**
 * Reads the stock as it is at the time of printing, so a reprint can show other quantities than
 * the first print.
 */
function trackedStockLeft() {
  return sql<{ name: string; quantity: number }>(
    `SELECT COALESCE(name, '') AS name, COALESCE(stock_quantity, 0) AS quantity FROM products
     WHERE is_active = 1 AND track_inventory = 1 AND deleted_at IS NULL ORDER BY name COLLATE NOCASE`,
  ).all();
}

/** Pay is shown to the one who earned it and to those who may see the shop's finances. */
function closureStaffPay(closure: CashClosureRow, viewerId: string) {
  // A closure without a shift, a viewer without the right and a failed read all give null, so the
  // print does not tell them apart.
  const shift = shiftOfClosure(closure);
  if (!shift || (shift.opened_by !== viewerId && !hasPermission(viewerId, 'reports.financial.view'))) return null;
  // Bounded by the end of the closure's period and not by the time of printing.
  const pay = shiftPayForSession(shift.id, closure.period_end);
  return pay && { name: pay.name, ...pay.shift };
}
