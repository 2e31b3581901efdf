/*
 * Receives a delivery into a supply, product or variant. Inside one transaction it looks for an
 * earlier answer to the same key, drafts a receipt, checks the terms, books the money, adds the
 * stock and saves the receipt. The drafted receipt is what the steps share: its id is the
 * reference on the stock movement and on the cash payment. The reply is stored on the receipt row
 * at the end, so a repeat can be answered without booking anything again.
 */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { PurchaseReceiptRow } from '../../db/rows/stock.ts';
import { insertRow, one, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Minor, toMajor } from '../../rules/money.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';
import { roundQuantity } from '../../rules/stock/units.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { type Author, expenseRequestHash, type MutationOutcome } from '../expenses/mutations.ts';
import { recordExpensePayment } from '../expenses/payments.ts';
import type { Expense, ExpensePayment } from '../expenses/records.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { PurchasingServiceError } from '../stock/errors.ts';
import { adjustProductStock, type StockChange } from '../stock/inventory.ts';
import type { PoolKey } from '../stock/stock-items.ts';
import { findSupplier, getSupplier } from '../stock/suppliers.ts';
import { getSupply } from '../stock/supplies.ts';
import { recordSupplyMovementInTxn } from '../stock/supply-movements.ts';
import { assertNoOtherConsignmentSupplier } from './consignment.ts';
import { bookPurchaseExpense } from './purchase-expenses.ts';
import type { ReceiveRequest } from './receive-request.ts';
import { getTrackedItem, ITEM_TABLES } from './tracked-items.ts';

/** The pool that a delivery goes into. */
export type ReceiveTarget =
  { readonly kind: 'supply'; readonly supplyId: string } | ({ readonly kind: 'product' | 'variant' } & PoolKey);

/**
 * Leaves out the columns for repeated requests, so they do not reach the reply.
 */
type Receipt = Omit<PurchaseReceiptRow, 'idempotency_key' | 'request_hash' | 'response_json'>;

/**
 * Both are null when no money is booked; a delivery to be paid later has an expense but no
 * payment.
 */
interface Money {
  expense: Expense | null;
  payment: ExpensePayment | null;
}

interface ReceiveBody extends Money {
  receipt: Receipt;
  stock_before: number;
  stock_after: number;
}

export type ReceiveOutcome = MutationOutcome<ReceiveBody>;

type Item = PurchasingFields & { id: string; name: string; stock_quantity: number };

/**
 * Named one by one to match `Receipt`; selecting everything would put the key, the hash and the
 * stored answer into the reply.
 */
const RECEIPT_COLUMNS = `
  id, item_kind, supply_id, product_id, variant_id, supplier_id, packs, pack_size, quantity, pack_cost_cents,
  total_cost_cents, currency_code, paid_from_cash, payment_mode, expense_id, note, created_by, created_at`;

/** Books a delivery's stock, receipt and money together or not at all. A repeated key gets the first answer again. */
export function receivePurchase(target: ReceiveTarget, request: ReceiveRequest, author: Author): ReceiveOutcome {
  const { actorUserId, idempotencyKey } = author;
  // Covers the target as well as the request, so a key reused for another item is a conflict and
  // not a repeat.
  const hash = expenseRequestHash('receive_purchase', resourceIdOf(target), request);
  return withTxn(() => {
    // Looked up in the same transaction as the booking, so no other write can come between the
    // search and the new receipt.
    const replayed = idempotencyKey && findReplay(actorUserId, idempotencyKey, hash);
    if (replayed) return replayed;

    const reply = { status: 201, body: receive(target, request, actorUserId) };
    // This has to follow `receive`, which inserts the row that is updated here. Without a key
    // nothing is stored, and a repeated request books a second delivery.
    if (idempotencyKey) {
      updateRow<PurchaseReceiptRow>('purchase_receipts', reply.body.receipt.id, {
        idempotency_key: idempotencyKey,
        request_hash: hash,
        response_json: JSON.stringify(reply),
      });
    }
    return { ...reply, replayed: false };
  });
}

/**
 * These texts go into stored hashes. A change of format would make repeats of earlier requests
 * fail as conflicts.
 */
function resourceIdOf(target: ReceiveTarget): string {
  if (target.kind === 'supply') return `supply:${target.supplyId}`;
  return target.kind === 'product' ? `product:${target.productId}` : `variant:${target.productId}:${target.variantId}`;
}

function findReplay(actorUserId: string, key: string, hash: string): ReceiveOutcome | undefined {
  // Keys belong to a user, so two people may use the same key without meeting each other's
  // receipts.
  const stored = sql<{ request_hash: string; response_json: string }>(
    'SELECT request_hash, response_json FROM purchase_receipts WHERE created_by = ? AND idempotency_key = ?',
  ).get(actorUserId, key);
  if (!stored) return undefined;
  if (stored.request_hash !== hash) {
    const message = 'Idempotency-Key was already used for a different receive request';
    throw new PurchasingServiceError(409, message, 'idempotency_conflict');
  }
  // The stored answer keeps its status and body; only the flag tells that it is a repeat.
  return { ...JSON.parse(stored.response_json), replayed: true };
}

function receive(target: ReceiveTarget, request: ReceiveRequest, actorUserId: string): ReceiveBody {
  // Read before any change, because the item's stock count here becomes `stock_before` for
  // supplies.
  const item = target.kind === 'supply' ? getSupply(target.supplyId) : getTrackedItem(target);
  const receipt = draftReceipt(target, item, request, actorUserId);
  // Runs ahead of the bookings and needs the draft, since the supplier and the total are settled
  // there.
  checkTerms(target, item, receipt);

  // Comes before the insert, because the receipt stores the id of the expense.
  const money = bookMoney(receipt, item, request.expense_category_id);
  const { stockBefore, stockAfter } = addStock(target, item, receipt);
  // Remembers the supplier and price for next time. A delivery without a price keeps the last
  // known one.
  updateRow<PurchasingFields>(ITEM_TABLES[target.kind], item.id, {
    supplier_id: receipt.supplier_id,
    last_pack_cost_cents: receipt.pack_cost_cents ?? item.last_pack_cost_cents,
  });
  insertRow<PurchaseReceiptRow>('purchase_receipts', { ...receipt, expense_id: money.expense?.id ?? null });
  return {
    receipt: one(sql<Receipt>(`SELECT ${RECEIPT_COLUMNS} FROM purchase_receipts WHERE id = ?`).get(receipt.id)),
    stock_before: stockBefore,
    stock_after: stockAfter,
    ...money,
  };
}

function draftReceipt(target: ReceiveTarget, item: Item, request: ReceiveRequest, actorUserId: string): Receipt {
  const { packs, pack_cost_cents } = request;
  // An item without a pack size counts in single units. With a size of 2.5, 4 packs add 10 to the
  // stock.
  const pack_size = item.pack_size ?? 1;
  const quantity = roundQuantity(packs * pack_size);
  // A small pack count times a small pack size can still round to 0, although the packs themselves
  // were positive.
  if (quantity <= 0) throw invalid('received quantity is too small', 'packs_invalid');
  // `expense_id` stays null in the draft; `receive` fills it in when it inserts the row. The
  // request's supplier goes before the item's usual one.
  return {
    id: `prc_${randomUUID()}`,
    item_kind: target.kind,
    ...(target.kind === 'supply'
      ? { supply_id: item.id, product_id: null, variant_id: null }
      : { supply_id: null, product_id: target.productId, variant_id: target.variantId }),
    supplier_id: request.supplier_id ?? item.supplier_id,
    packs,
    pack_size,
    quantity,
    pack_cost_cents,
    total_cost_cents: pack_cost_cents === null ? null : purchaseTotalCents(packs, pack_cost_cents),
    currency_code: getTenantCurrency(),
    paid_from_cash: Number(request.paid_from_cash),
    payment_mode: request.payment_mode,
    expense_id: null,
    note: request.note,
    created_by: actorUserId,
    created_at: now(),
  };
}

function purchaseTotalCents(packs: number, packCost: Minor): Minor {
  // Packs may be fractions, so the product is rounded to whole minor units: 2.5 packs at 333 come
  // to 833. A total too large to be held exactly is refused.
  const total = Math.round(packs * packCost);
  if (Number.isSafeInteger(total)) return total;
  throw new PurchasingServiceError(422, 'Purchase total exceeds the supported range', 'amount_range_exceeded');
}

function checkTerms(target: ReceiveTarget, item: Item, { payment_mode, total_cost_cents, supplier_id }: Receipt): void {
  const consigned = payment_mode === 'consignment';
  // Owed means that the supplier is paid after the delivery, now or as the goods sell, so both a
  // positive total and a supplier are required.
  const owed = consigned || payment_mode === 'later';
  if (consigned && target.kind === 'supply') {
    throw invalid('consignment applies to products that keep their own stock', 'consignment_products_only');
  }
  // Catches a missing total and a total of 0 alike.
  if (owed && !total_cost_cents) {
    throw invalid('pack_cost_cents with a positive total is required to owe the supplier', 'pack_cost_required');
  }
  // The item's usual supplier is accepted without a check, even when it has been deleted since.
  if (supplier_id && supplier_id !== item.supplier_id) getSupplier(supplier_id);
  if (owed && !supplier_id) throw invalid('a supplier is required to owe for a delivery', 'supplier_required');
  // Supplies were refused above; the test on the kind is repeated so that the target is known to
  // be a pool.
  if (consigned && target.kind !== 'supply') assertNoOtherConsignmentSupplier(target, supplier_id);
}

function bookMoney(receipt: Receipt, item: Item, categoryId: unknown): Money {
  const { payment_mode, supplier_id, total_cost_cents: amount, created_by: actorUserId } = receipt;
  // With `consignment` and `none` the stock goes up but no expense is booked.
  if (payment_mode !== 'cash' && payment_mode !== 'later') return { expense: null, payment: null };
  // Checked before the expense is made, since the cash has to come out of an open drawer.
  if (payment_mode === 'cash' && !getOpenSession()) {
    const message = 'No open cash session: open a shift before paying a delivery from the drawer';
    throw new PurchasingServiceError(409, message, 'cash_session_required');
  }
  // `checkTerms` asks for a total only when the supplier is owed, so a cash delivery is checked
  // here.
  if (!amount) {
    throw invalid('pack_cost_cents with a positive total is required to pay from the drawer', 'pack_cost_required');
  }

  const description = purchaseDescription(item.name, receipt.packs, item.pack_label);
  // A supplier that cannot be found leaves the payee empty instead of failing, as the item's usual
  // supplier may be gone.
  const payee = supplier_id && (findSupplier(supplier_id)?.name ?? null);
  const expense = bookPurchaseExpense({ description, amount, payee, notes: receipt.note, categoryId }, actorUserId);
  if (payment_mode === 'later') return { expense, payment: null };
  // The expense is paid at once and in full, with the receipt's id as the payment's reference.
  return recordExpensePayment(expense.id, { amount_minor: amount, method: 'cash', reference: receipt.id, actorUserId })
    .body;
}

/** "Flour × 4", "Coffee beans: 4 × 1 kg" or "Oat milk: 12 bottle". */
function purchaseDescription(name: string, packs: number, packLabel: string | null): string {
  // A blank label counts as none. One that starts with a digit reads as a size and gets the ×
  // sign; any other reads as a unit.
  const label = packLabel?.trim();
  if (!label) return `${name} × ${packs}`;
  return /^\d/.test(label) ? `${name}: ${packs} × ${label}` : `${name}: ${packs} ${label}`;
}

function addStock(target: ReceiveTarget, item: Item, receipt: Receipt): StockChange {
  const { quantity, total_cost_cents: total, note } = receipt;
  // The consignment queries find a delivery's place in the ledger by this reference type and id,
  // so both must stay as they are. The movement also takes the receipt's time.
  const origin = {
    actorUserId: receipt.created_by,
    referenceType: 'purchase_receipt',
    referenceId: receipt.id,
    createdAt: receipt.created_at,
  } as const;
  if (target.kind !== 'supply') {
    // Product movements always get a reason, the note or a fixed text, while a supply movement may
    // have none.
    const reason = note ?? 'Purchase receipt';
    return adjustProductStock({ ...target, ...origin, quantityDelta: quantity, movementType: 'adjustment', reason });
  }
  const { stock_after } = recordSupplyMovementInTxn({
    ...origin,
    supplyId: item.id,
    movementType: 'receive',
    quantity,
    // A total of 0 is an unpriced delivery, and must not pull the average cost down.
    totalCost: total ? toMajor(total, getCurrencyMinorUnitFactor(receipt.currency_code)) : null,
    reason: note,
  });
  // The supply call is read for the new stock only, so the old figure comes from the item as
  // loaded before the booking.
  return { stockBefore: item.stock_quantity, stockAfter: stock_after };
}

/**
 * For input that is wrong in itself, with status 400; conflicts with the present state use 409 and
 * are thrown directly.
 */
function invalid(message: string, code: string): PurchasingServiceError {
  return new PurchasingServiceError(400, message, code);
}
