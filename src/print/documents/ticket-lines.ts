import { ORDER_TYPE_CONCEPTS } from '../labels/vocabulary.ts';
import type { DirectionalText, LabelledValue } from './values.ts';
import { figure, type Wording } from './wording.ts';

// What kitchen tickets and delivery slips share: the order type, and order lines without prices.

export interface TicketLine {
  /** The product name with its variant heading. */
  readonly productName: string;
  readonly quantity: number;
  readonly addons?: readonly { readonly name: string; readonly quantity?: number }[];
  readonly specialInstructions?: string;
}

export interface TicketAddon extends DirectionalText {
  readonly quantity?: number;
}

export interface TicketRow {
  readonly quantity: number;
  readonly name: DirectionalText;
  readonly addons: readonly TicketAddon[];
  readonly specialInstructions: DirectionalText | null;
}

export interface OrderTypeLine extends LabelledValue {
  /** The stored order type, for printers that cannot show the translated value. */
  readonly code: string;
}

export function ticketRow(line: TicketLine, words: Wording): TicketRow {
  return {
    quantity: figure(line.quantity),
    name: words.text(line.productName),
    addons: (line.addons ?? [])
      .filter(({ name }) => name)
      .map(({ name, quantity = 0 }) => ({
        ...words.text(name),
        ...(Number.isFinite(quantity) && quantity > 0 && { quantity }),
      })),
    specialInstructions: words.optionalText(line.specialInstructions),
  };
}

/** An order type as it reads without a translation: "drive_thru" gives "DRIVE THRU". */
export function spellOutOrderType(code: string): string {
  return code.replaceAll('_', ' ').trim().toUpperCase();
}

export function orderTypeLine(code: string | undefined, words: Wording): OrderTypeLine | null {
  if (!code) return null;
  const conceptId = ORDER_TYPE_CONCEPTS.get(code);
  const value = conceptId ? words.label(conceptId).primary : spellOutOrderType(code);
  return { label: words.label('print.kot.type'), value: words.text(value), code };
}
