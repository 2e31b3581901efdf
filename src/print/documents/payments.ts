import type { PrintPayment } from './bill-data.ts';
import type { PrintedPayment } from './bill-document.ts';
import type { LabelledAmount } from './values.ts';

/** Reads a stored amount that may be missing, blank or written as text. */
export function optionalPaymentAmount(value: unknown): number | undefined {
  const readable = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return readable && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

/** What the guest handed over and got back; null unless the payment is in cash and more than the exact amount. */
export function projectCashTender(payment: PrintPayment): { tendered: number; change: number } | null {
  if (payment.method.toLowerCase() !== 'cash') return null;
  const tendered = optionalPaymentAmount(payment.tendered) ?? payment.amount;
  const change = Math.max(optionalPaymentAmount(payment.change) ?? 0, 0);
  return tendered > payment.amount || change > 0 ? { tendered, change } : null;
}

/** The rows that one payment prints: the amount applied, then cash received and change returned. */
export function paymentDisplayRows({ label, amount, tendered, change }: PrintedPayment): LabelledAmount[] {
  return [{ label, amount }, tendered, change].filter((row) => row !== undefined);
}
