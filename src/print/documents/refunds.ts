/*
 * Turns stored refund lines into snapshots of item name and amount, and a bill's snapshots into
 * the refund section with its total and the net left of the bill. Both steps drop amounts that are
 * not above zero. A snapshot with an empty name still counts in the total.
 */
import { sumOf } from '../../rules/lists.ts';
import type { PrintBill, RefundSnapshot } from './bill-data.ts';
import type { RefundSummary } from './bill-document.ts';
import { figure, type Wording } from './wording.ts';

/** Refunds are added up in millionths, so that 0.1 and 0.2 make exactly 0.3. */
const SCALE = 1_000_000;

interface RefundLine {
  /** Major units. */
  readonly amount?: unknown;
  readonly order_item_id?: unknown;
}

export function refundSnapshotsFromLines(
  lines: readonly RefundLine[] | null | undefined,
  itemName: (orderItemId: number) => string | null | undefined,
): RefundSnapshot[] {
  if (!Array.isArray(lines)) return [];
  return lines.flatMap((line: RefundLine) => {
    const amount = figure(line.amount);
    if (amount <= 0) return [];
    // A missing id becomes NaN and a null one becomes 0; both fail the test below, so the lookup
    // gets positive whole numbers only.
    const id = Number(line.order_item_id);
    const name = Number.isInteger(id) && id > 0 ? itemName(id) : null;
    return [{ itemName: name ?? '', amount }];
  });
}

/** A refund that names no order line counts in the total without a line of its own. */
export function buildRefundSummary(bill: PrintBill, words: Wording): RefundSummary | null {
  const refunds = bill.refunds.filter(({ amount }) => figure(amount) > 0);
  if (refunds.length === 0) return null;
  const refunded = sumOf(refunds, ({ amount }) => Math.round(amount * SCALE));
  // Subtracted in millionths too. A total of 10 with 12 refunded gives -2,000,000, which netTotal
  // raises to 0.
  const net = Math.round(figure(bill.total) * SCALE) - refunded;
  return {
    heading: words.label('print.refund.heading'),
    lines: refunds
      .filter(({ itemName }) => itemName !== '')
      .map(({ itemName, amount }) => ({ name: words.text(itemName), amount })),
    total: { label: words.label('print.refund.total'), amount: refunded / SCALE },
    netTotal: { label: words.label('print.refund.netTotal'), amount: Math.max(net / SCALE, 0) },
  };
}
