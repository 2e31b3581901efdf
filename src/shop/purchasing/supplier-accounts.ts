/*
 * Works out what each supplier is owed and pays it in one go. An account joins two kinds of dues:
 * consignment goods sold but not yet settled, and expenses booked for deliveries or earlier
 * settlements that still have an amount due. Bookings lead to expenses, which are followed through
 * corrections to the current one before their due amount is read. Settling rebuilds the account
 * inside a transaction, books and pays an expense for sold consignment, and pays the remaining
 * debts.
 */
import { withTxn } from '../../db/connection.ts';
import type { ExpenseRow } from '../../db/rows/cash.ts';
import type { SupplierRow } from '../../db/rows/stock.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { costDecimal } from '../../rules/stock/costs.ts';
import { normalizeExpensePaymentMethod, recordExpensePayment } from '../expenses/payments.ts';
import { getExpense } from '../expenses/records.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { PurchasingServiceError } from '../stock/errors.ts';
import { findSupplier, supplierNotFound } from '../stock/suppliers.ts';
import { type ConsignmentLine, listConsignmentLines, recordRemoval } from './consignment.ts';
import { bookPurchaseExpense } from './purchase-expenses.ts';

/**
 * Bounds the walk along replaced expenses, so links that form a loop cannot keep it running.
 */
const MAX_REPLACEMENT_CHAIN = 20;

/** A delivery, or a settlement of sold consignment, that still has something due. */
export interface SupplierDebt {
  expense_id: string;
  description: string;
  incurred_on: string;
  /**
   * The full amount of the expense; `due_minor` is the part still unpaid.
   */
  amount_minor: Minor;
  due_minor: Minor;
}

export interface SupplierAccount {
  supplier_id: string;
  supplier_name: string;
  consignment: ConsignmentLine[];
  debts: SupplierDebt[];
  consignment_due_minor: Minor;
  debts_due_minor: Minor;
  total_due_minor: Minor;
}

export interface SettlementResult {
  supplier_id: string;
  paid_minor: Minor;
  consignment_settled: { product_id: string; variant_id: string | null; quantity: number; amount_minor: Minor }[];
  debts_paid: { expense_id: string; amount_minor: Minor }[];
}

interface Booking {
  /**
   * A booking without a supplier matches no account.
   */
  supplier_id: string | null;
  expense_id: string;
}

interface Payer {
  readonly method: string;
  readonly actorUserId: string;
}

/** The suppliers with consignment stock or something due. */
export function listSupplierAccounts(): SupplierAccount[] {
  // Both lists are read once and shared by all suppliers; `buildAccount` picks out the rows of
  // each.
  const lines = listConsignmentLines();
  const bookings = listBookings();
  return sql<SupplierRow>('SELECT * FROM suppliers ORDER BY name COLLATE NOCASE, id')
    .all()
    .flatMap((supplier) => buildAccount(supplier, lines, bookings) ?? [])
    .filter((account) => account.consignment.length > 0 || account.debts.length > 0);
}

export function getSupplierAccount(supplierId: string): SupplierAccount {
  const supplier = findSupplier(supplierId);
  // An unknown supplier and one for which `buildAccount` returns nothing end in the same error.
  const account = supplier && buildAccount(supplier, listConsignmentLines(), listBookings());
  if (!account) throw supplierNotFound();
  return account;
}

/** Pays everything that the supplier is owed at this moment, or nothing. */
export function settleSupplier(supplierId: string, input: { method: unknown; actorUserId: string }): SettlementResult {
  // The method is normalised before the transaction opens, so an unsuitable one is refused before
  // anything is read or written.
  const payer = { ...input, method: normalizeExpensePaymentMethod(input.method) };
  if (payer.method === 'other') {
    throw new PurchasingServiceError(400, 'method must be cash, card or bank_transfer', 'method_invalid');
  }
  return withTxn(() => {
    // Reading the account inside the transaction ties the payments below to the dues found there,
    // not to figures a screen showed earlier.
    const account = getSupplierAccount(supplierId);
    if (account.total_due_minor <= 0) {
      throw new PurchasingServiceError(409, 'Nothing is owed to this supplier', 'nothing_due');
    }
    return {
      supplier_id: account.supplier_id,
      paid_minor: account.total_due_minor,
      consignment_settled: account.consignment
        .filter((line) => line.sold_unsettled > 0)
        .map((line) => settleLine(line, account.supplier_name, payer)),
      debts_paid: account.debts.map(({ expense_id, due_minor: amount_minor }) => {
        // Pays what is still due, not the amount of the expense: with 100 booked and 40 already
        // paid, this records 60.
        recordExpensePayment(expense_id, { ...payer, amount_minor, reference: 'supplier settlement' });
        return { expense_id, amount_minor };
      }),
    };
  });
}

function settleLine(line: ConsignmentLine, payee: string, payer: Payer) {
  const { product_id, variant_id, sold_unsettled: quantity, amount_due_minor: amount_minor } = line;
  const description = `${line.name} × ${costDecimal(quantity).toFixed()}`;
  // Goods sold with nothing due get no expense and no payment, but their removal is still
  // recorded, with a null `expense_id`.
  const expense =
    amount_minor > 0 ? bookPurchaseExpense({ description, amount: amount_minor, payee }, payer.actorUserId) : null;
  // The expense must be booked first, as both the payment and the removal refer to its id.
  if (expense) recordExpensePayment(expense.id, { ...payer, amount_minor, reference: 'consignment' });
  // `through_movement_id` is the newest inventory movement at this point. `MAX` gives null on an
  // empty table, hence the fallback to 0.
  recordRemoval(line, {
    kind: 'settlement',
    quantity,
    amount_minor,
    currency_code: getTenantCurrency(),
    through_movement_id: sqlValue<number | null>('SELECT MAX(id) FROM inventory_movements').get() ?? 0,
    expense_id: expense?.id ?? null,
    created_by: payer.actorUserId,
  });
  return { product_id, variant_id, quantity, amount_minor };
}

/** A deleted supplier has an account only while it is owed for sold consignment, which nothing else could pay. */
function buildAccount(
  supplier: SupplierRow,
  lines: ConsignmentLine[],
  bookings: Booking[],
): SupplierAccount | undefined {
  const consignment = lines.filter((line) => line.supplier_id === supplier.id);
  const consignment_due_minor = sumOf(consignment, (line) => line.amount_due_minor);
  // Tested before the debts are read, so a deleted supplier's debts alone never produce an
  // account. If consignment is due, its debts are included as well.
  if (supplier.deleted_at !== null && consignment_due_minor <= 0) return undefined;
  const debts = listDebts(bookings.filter((booking) => booking.supplier_id === supplier.id));
  const debts_due_minor = sumOf(debts, (debt) => debt.due_minor);
  return {
    supplier_id: supplier.id,
    supplier_name: supplier.name,
    consignment,
    debts,
    consignment_due_minor,
    debts_due_minor,
    total_due_minor: consignment_due_minor + debts_due_minor,
  };
}

/**
 * The expenses by which suppliers may be owed, oldest first. What was paid at once, as a delivery in cash or sold
 * consignment, is owed again when that payment has been reversed.
 */
function listBookings(): Booking[] {
  // Settlements carry a null `payment_mode`, which never equals 'later', so they qualify only
  // through a reversed payment. The row id orders bookings that share a timestamp.
  return sql<Booking>(
    `SELECT supplier_id, expense_id FROM (
       SELECT supplier_id, expense_id, payment_mode, created_at, rowid AS entry FROM purchase_receipts
       UNION ALL
       SELECT supplier_id, expense_id, NULL, created_at, rowid FROM consignment_settlements)
     WHERE expense_id IS NOT NULL AND (payment_mode = 'later'
       OR expense_id IN (SELECT expense_id FROM expense_payments WHERE reversal_of IS NOT NULL))
     ORDER BY created_at, entry`,
  ).all();
}

function listDebts(bookings: Booking[]): SupplierDebt[] {
  // Several bookings can lead to the same expense, and the set keeps it from being owed twice. A
  // set also keeps insertion order, so the oldest stays first.
  const live = new Set(bookings.flatMap((booking) => liveExpenseId(booking.expense_id) ?? []));
  return [...live].flatMap((expense_id) => {
    const { description, incurred_on, amount_minor, due_minor } = getExpense(expense_id);
    // Expenses that are fully paid, or for which no due amount is known, are not debts.
    if (due_minor === null || due_minor <= 0) return [];
    return { expense_id, description, incurred_on, amount_minor: amount_minor ?? 0, due_minor };
  });
}

/** Correcting an expense voids it, so this follows its replacements to the current one. */
function liveExpenseId(bookedId: string): string | undefined {
  type Link = Pick<ExpenseRow, 'id' | 'voided_at'>;
  let expense = sql<Link>('SELECT id, voided_at FROM expenses WHERE id = ?').get(bookedId);
  // If A was voided and replaced by B, and B by C, the walk returns C. A voided expense without a
  // replacement gives undefined and so no debt. The booked expense and at most 19 replacements are
  // examined.
  for (let looked = 0; expense && looked < MAX_REPLACEMENT_CHAIN; looked++) {
    if (expense.voided_at === null) return expense.id;
    expense = sql<Link>('SELECT id, voided_at FROM expenses WHERE replaces_expense_id = ?').get(expense.id);
  }
  return undefined;
}
