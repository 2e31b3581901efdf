/*
 * Turns an order's data into the blocks of the courier's slip, and offers the function that cuts
 * notes to length. The builder takes its wording from the label context once and hands it to one
 * function per block; the notes and payment functions may answer null, and those blocks are left
 * out. Amounts arrive both as numbers, which decide what is said, and as formatted texts, which
 * are printed. Block order matters, because the slip's guard accepts no other.
 */
import type { PrintConceptId } from '../labels/concepts.ts';
import type { TextDirection } from '../text/direction.ts';
import { graphemeSegments } from '../text/graphemes.ts';
import {
  type DeliverySlipPaymentSummary,
  deliverySlipExpectedPaymentText,
  type SlipPaymentStatus,
  sanitizeDeliverySlipPaymentMethod,
} from './delivery-payment.ts';
import { type OrderTypeLine, orderTypeLine, type TicketLine, type TicketRow, ticketRow } from './ticket-lines.ts';
import type { Block, DirectionalText, DocumentOf, LabelContext, SemanticLabel } from './values.ts';
import { documentHead, figure, primaryWordingOf, type Wording } from './wording.ts';

/** In UTF-16 code units, like every length limit and count of cut characters on a slip. */
const MAX_DELIVERY_SLIP_NOTE_CHARS = 200;

type AddressSource = 'order' | 'customer';

/**
 * The order type is the one part of the header that may be null; the other fields are present even
 * when their text is empty.
 */
export interface DeliverySlipHeaderBlock extends Block<'delivery-slip-header'> {
  readonly banner: SemanticLabel;
  readonly title: SemanticLabel;
  /** Holds "{number}". */
  readonly orderNumberLabel: SemanticLabel;
  readonly orderNumber: DirectionalText;
  readonly orderType: OrderTypeLine | null;
  readonly timeLabel: SemanticLabel;
  readonly timestamp: DirectionalText;
}

export interface DeliverySlipContactBlock extends Block<'delivery-slip-contact'> {
  readonly name: DirectionalText | null;
  readonly phone: DirectionalText | null;
  readonly address: DirectionalText | null;
  /**
   * Null exactly when the address is null; an address given without a source counts as the
   * customer's.
   */
  readonly addressSource: AddressSource | null;
  /**
   * Rounded down, never negative, and 0 when there is no address.
   */
  readonly addressTruncatedChars: number;
  readonly nameLabel: SemanticLabel;
  readonly phoneLabel: SemanticLabel;
  readonly addressLabel: SemanticLabel;
}

export interface DeliverySlipNotesBlock extends Block<'delivery-slip-notes'> {
  /**
   * May be null although the block exists: the other note may have text, or characters may have
   * been cut.
   */
  readonly note: DirectionalText | null;
  readonly label: SemanticLabel;
  readonly noteTruncatedChars: number;
  readonly deliveryNote: DirectionalText | null;
  readonly deliveryNoteLabel: SemanticLabel;
  readonly deliveryNoteTruncatedChars: number;
}

/**
 * The optional fields are left out rather than set to null, unlike those of the contact and notes
 * blocks.
 */
export interface DeliverySlipPaymentBlock extends Block<'delivery-slip-payment'> {
  readonly status: SlipPaymentStatus;
  readonly label: SemanticLabel;
  /**
   * Set only on a paid slip. With several methods it says so instead of naming one.
   */
  readonly methodLabel?: SemanticLabel;
  /**
   * The cleaned name as entered, beside the translated label. With several methods and no single
   * one given, it is the first.
   */
  readonly methodName?: DirectionalText;
  /** Empty once anything was refunded. */
  readonly amountText: DirectionalText;
  /** The amount still due, or how the courier should expect to be paid. */
  readonly detailsText?: DirectionalText;
}

/**
 * A row is the same as on a kitchen ticket, with the slip's reading direction added.
 */
export interface DeliverySlipItemsBlock extends Block<'delivery-slip-items'> {
  readonly rows: readonly (TicketRow & { readonly direction: TextDirection })[];
}

export type DeliverySlipBlock =
  | DeliverySlipHeaderBlock
  | DeliverySlipContactBlock
  | DeliverySlipNotesBlock
  | DeliverySlipPaymentBlock
  | DeliverySlipItemsBlock;

/** The courier's paper: header, contact, notes and payment when there are any, and the items. */
export type DeliverySlipDocument = DocumentOf<readonly DeliverySlipBlock[]>;

export interface DeliverySlipPayment extends DeliverySlipPaymentSummary {
  /**
   * Without it the slip has no payment block, not even for a refund, whose amount text stays
   * empty.
   */
  readonly formattedAmount?: string;
  /**
   * When missing, a paid slip leaves out its details line.
   */
  readonly formattedAmountDue?: string;
  readonly expectedMethod?: string;
  /**
   * True makes the expected method print under its own name, so a custom method called "cash" is
   * not worded as cash on delivery.
   */
  readonly expectedMethodIsCustom?: boolean;
}

/** The notes and the address are already cut to their length limits. */
export interface DeliverySlipPrintData {
  readonly order: { readonly orderNumber: string; readonly createdAt: string; readonly orderType: string };
  readonly note: string;
  /**
   * A count above 0 keeps the notes block even when the note itself is blank.
   */
  readonly noteTruncatedChars: number;
  readonly deliveryNote: string;
  readonly deliveryNoteTruncatedChars: number;
  readonly contact: {
    readonly name: string;
    readonly phone: string;
    readonly address: string;
    readonly addressSource: AddressSource | null;
    readonly addressTruncatedChars: number;
  };
  readonly payment?: DeliverySlipPayment;
  readonly items: readonly TicketLine[];
}

/**
 * The array below fixes the block order that the guard checks, so a new block needs a place in
 * both. Only one language is used, which is also the guard's limit for slips.
 */
export function buildDeliverySlipDocument(data: DeliverySlipPrintData, context: LabelContext): DeliverySlipDocument {
  const words = primaryWordingOf(context);
  const blocks = [
    header(data, words),
    contact(data, words),
    notes(data, words),
    payment(data, words),
    items(data, words),
  ];
  // Dropping nulls keeps the order of the rest: with neither notes nor payment, five entries
  // become header, contact and items.
  return { ...documentHead(context), blocks: blocks.filter((block) => block !== null) };
}

/** Cuts a text to its length limit without splitting a grapheme, and counts the characters that were cut. */
export function clampDeliverySlipText(
  text: string,
  budget = MAX_DELIVERY_SLIP_NOTE_CHARS,
): { text: string; truncatedChars: number } {
  // A text of exactly the budget is returned unchanged.
  if (text.length <= budget) return { text, truncatedChars: 0 };
  let kept = '';
  for (const cluster of graphemeSegments(text)) {
    // Stops at the first grapheme that does not fit, even if a shorter one follows, so the result
    // is always a beginning of the text. It is empty when the first grapheme alone exceeds the
    // budget.
    if (kept.length + cluster.length > budget) break;
    kept += cluster;
  }
  // Counts UTF-16 units, not graphemes: 199 letters and a two-unit emoji keep 199 and report 2.
  return { text: kept, truncatedChars: text.length - kept.length };
}

/**
 * Makes a count printable as a whole number: 2.9 becomes 2 and -1 becomes 0.
 */
function truncatedCount(value: number): number {
  return Math.max(Math.floor(figure(value)), 0);
}

/**
 * The order type is trimmed before it is looked up, so " delivery " is still recognised as
 * delivery.
 */
function header({ order }: DeliverySlipPrintData, words: Wording): DeliverySlipHeaderBlock {
  return {
    kind: 'delivery-slip-header',
    direction: words.direction,
    banner: words.label('print.deliverySlip.banner'),
    title: words.label('print.deliverySlip.title'),
    orderNumberLabel: words.label('pos.orderNumber'),
    orderNumber: words.text(order.orderNumber),
    orderType: orderTypeLine(order.orderType.trim(), words),
    timeLabel: words.label('print.time'),
    timestamp: words.text(order.createdAt),
  };
}

/**
 * The address decides two other fields: without it the source is null and the cut count 0,
 * whatever the data say.
 */
function contact({ contact }: DeliverySlipPrintData, words: Wording): DeliverySlipContactBlock {
  const address = words.optionalText(contact.address);
  return {
    kind: 'delivery-slip-contact',
    direction: words.direction,
    name: words.optionalText(contact.name),
    phone: words.optionalText(contact.phone),
    address,
    addressSource: address && (contact.addressSource ?? 'customer'),
    addressTruncatedChars: address ? truncatedCount(contact.addressTruncatedChars) : 0,
    nameLabel: words.label('pos.customer'),
    phoneLabel: words.label('print.numberShort'),
    addressLabel: words.label('print.deliverySlip.address'),
  };
}

/**
 * Both notes are trimmed first, so one of spaces only counts as missing.
 */
function notes(data: DeliverySlipPrintData, words: Wording): DeliverySlipNotesBlock | null {
  const block: DeliverySlipNotesBlock = {
    kind: 'delivery-slip-notes',
    direction: words.direction,
    note: words.optionalText(data.note.trim()),
    label: words.label('print.note'),
    noteTruncatedChars: truncatedCount(data.noteTruncatedChars),
    deliveryNote: words.optionalText(data.deliveryNote.trim()),
    deliveryNoteLabel: words.label('print.deliverySlip.deliveryNote'),
    deliveryNoteTruncatedChars: truncatedCount(data.deliveryNoteTruncatedChars),
  };
  // A cut can leave nothing but white space; the block then stays, so that the loss of text still
  // shows.
  const wasCut = block.noteTruncatedChars > 0 || block.deliveryNoteTruncatedChars > 0;
  return block.note || block.deliveryNote || wasCut ? block : null;
}

/**
 * Answers null when there is no payment, no formatted amount, or an amount that is negative,
 * infinite or not a number. Otherwise the status chooses the label, and which of the two amounts
 * appear.
 */
function payment({ payment }: DeliverySlipPrintData, words: Wording): DeliverySlipPaymentBlock | null {
  if (payment?.formattedAmount === undefined || !Number.isFinite(payment.amount) || payment.amount < 0) return null;
  const { status, formattedAmount, formattedAmountDue } = payment;
  const textOf = (id: PrintConceptId) => words.label(id).primary;
  // A function, so the text is made only in the cases that print it.
  const amountDue = () => words.text(`${textOf('print.deliverySlip.amountDue')}: ${formattedAmountDue ?? ''}`);
  // The fields common to each status; the cases add method and details on top.
  const line = (id: PrintConceptId, amount: string): DeliverySlipPaymentBlock => ({
    kind: 'delivery-slip-payment',
    direction: words.direction,
    status,
    label: words.label(id),
    amountText: words.text(amount),
  });

  // There is no default, so a new status needs a case of its own here.
  switch (status) {
    case 'paid':
      return {
        ...line('print.deliverySlip.paid', formattedAmount),
        ...paidMethod(payment, words),
        ...(formattedAmountDue !== undefined && { detailsText: amountDue() }),
      };
    case 'unpaid': {
      // With nothing to collect, the heading is the amount due and no expected method is named. An
      // amount of 12 expected in cash gives "TO COLLECT" with "Cash on Delivery" instead.
      if (payment.amount === 0) return line('print.deliverySlip.amountDue', formattedAmount);
      const expected = deliverySlipExpectedPaymentText(payment.expectedMethod, textOf, payment.expectedMethodIsCustom);
      return { ...line('print.deliverySlip.toCollect', formattedAmount), detailsText: words.text(expected) };
    }
    // The amount text is empty for refunds; what is still due goes into the details.
    case 'refunded':
      return { ...line('print.deliverySlip.refunded', ''), detailsText: amountDue() };
    case 'partially_refunded':
      return { ...line('print.deliverySlip.partiallyRefunded', ''), detailsText: amountDue() };
  }
}

/**
 * Cleans the names again, since the summary may hold any string. Names that end up empty are
 * dropped before counting, so one real name beside a blank one is not called several.
 */
function paidMethod(
  summary: DeliverySlipPaymentSummary,
  words: Wording,
): Pick<DeliverySlipPaymentBlock, 'methodLabel' | 'methodName'> {
  const methods = (summary.methods ?? []).map(sanitizeDeliverySlipPaymentMethod).filter((name) => name !== '');
  // The single method takes precedence over the list. With neither, cleaning undefined gives an
  // empty string and no method fields are set.
  const method = sanitizeDeliverySlipPaymentMethod(summary.method ?? methods[0]);
  // The second spread must come last to replace the label: "cash" and "UPI" give the label for
  // multiple methods but keep the name "cash".
  return {
    ...(method !== '' && { methodLabel: words.methodLabel(method), methodName: words.text(method) }),
    ...(methods.length > 1 && { methodLabel: words.label('print.deliverySlip.multiplePaymentMethods') }),
  };
}

function items({ items }: DeliverySlipPrintData, words: Wording): DeliverySlipItemsBlock {
  const { direction } = words;
  return {
    kind: 'delivery-slip-items',
    direction,
    rows: items.map((line) => ({ direction, ...ticketRow(line, words) })),
  };
}
