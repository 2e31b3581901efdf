/*
 * Decides at run time whether an unknown value has the shape of a bill, a kitchen ticket or a
 * delivery slip. Each document gets one shape, put together from small checks: a limit on
 * languages, a rule for the arrangement of block kinds, and a check of the fields for each kind.
 * The exported functions apply these shapes and narrow the type for their callers. The checks are
 * written apart from the document types, so a field changed in a builder must be changed here as
 * well.
 */
import { BILL_BLOCK_KINDS, type BillBlockKind, type PrintDocument } from './bill-document.ts';
import { SLIP_PAYMENT_STATUSES } from './delivery-payment.ts';
import type { DeliverySlipBlock, DeliverySlipDocument } from './delivery-slip.ts';
import type { KotDocument } from './kitchen-ticket.ts';
import {
  documentOf,
  isDirection,
  isDirectionalText,
  isLabelledName,
  isNumber,
  isOptionalText,
  isSemanticLabel,
  isText,
  listOf,
  oneOf,
  orAbsent,
  orNull,
  recordOf,
} from './shapes.ts';

/**
 * Used for the rows of the totals and for the tendered and change amounts of a payment line.
 */
const isLabelledAmount = recordOf({ label: isSemanticLabel, amount: isNumber });
/**
 * Kept apart from labelled amounts because the number is stored under points, not amount.
 */
const isPointsRow = recordOf({ label: isSemanticLabel, points: isNumber });

/**
 * Fields wrapped in orNull are expected to be present and may hold null, while orAbsent is for
 * keys that may be left out, such as an item's unit price. Swapping the two would refuse documents
 * that are built correctly.
 */
const billShape = documentOf<BillBlockKind>({
  maxLanguages: 2,
  // Looks at the number of blocks and at repeats, not at names. Eight kinds without a repeat are
  // each of the eight once, provided that each is a known kind. A repeat among eight blocks leaves
  // a set of seven and fails; a ninth block fails on length.
  arrangement: (kinds) => kinds.length === BILL_BLOCK_KINDS.length && new Set(kinds).size === kinds.length,
  blocks: {
    'business-header': recordOf({
      name: isOptionalText,
      address: isOptionalText,
      phone: isOptionalText,
      instagramHandle: isOptionalText,
      taxId: orNull(recordOf({ label: isSemanticLabel, value: isDirectionalText })),
      phoneLabel: orNull(isSemanticLabel),
    }),
    customer: recordOf({
      heading: orNull(isSemanticLabel),
      name: isOptionalText,
      phone: isOptionalText,
      address: isOptionalText,
      nameLabel: isSemanticLabel,
      phoneLabel: isSemanticLabel,
      addressLabel: isSemanticLabel,
    }),
    'document-meta': recordOf({
      title: isSemanticLabel,
      invoiceNumberLabel: isSemanticLabel,
      billNumberLabel: isSemanticLabel,
      dateLabel: isSemanticLabel,
      invoiceNumber: isDirectionalText,
      timestamp: isDirectionalText,
      table: orNull(isLabelledName),
    }),
    'item-table': recordOf({
      header: recordOf({
        item: isSemanticLabel,
        quantity: isSemanticLabel,
        rate: isSemanticLabel,
        amount: isSemanticLabel,
      }),
      noteLabel: isSemanticLabel,
      rows: listOf(
        recordOf({
          direction: isDirection,
          name: isDirectionalText,
          quantity: isNumber,
          unitPrice: orAbsent(isNumber),
          amount: isNumber,
          addons: listOf(recordOf({ name: isDirectionalText, price: isNumber, quantity: orAbsent(isNumber) })),
          specialInstructions: isOptionalText,
        }),
      ),
    }),
    totals: recordOf({
      subtotal: isLabelledAmount,
      discount: orNull(isLabelledAmount),
      tax: orNull(isLabelledAmount),
      serviceCharge: orNull(isLabelledAmount),
      deliveryCharge: orNull(isLabelledAmount),
      packagingCharge: orNull(isLabelledAmount),
      chargesBreakdown: orNull(isText),
      grandTotal: isLabelledAmount,
      pointsRedeemed: orNull(isPointsRow),
      pointsEarned: orNull(isPointsRow),
      pointsBalance: orNull(isPointsRow),
    }),
    'tax-breakdown': recordOf({
      heading: isSemanticLabel,
      lines: listOf(recordOf({ label: isSemanticLabel, rate: orNull(isNumber), amount: isNumber })),
    }),
    payments: recordOf({
      heading: isSemanticLabel,
      lines: listOf(
        recordOf({
          method: isText,
          label: isSemanticLabel,
          amount: isNumber,
          tendered: orAbsent(isLabelledAmount),
          change: orAbsent(isLabelledAmount),
        }),
      ),
    }),
    message: recordOf({
      reprintBanner: orNull(isSemanticLabel),
      onlineOrderBanner: orNull(
        recordOf({ label: isSemanticLabel, platform: isDirectionalText, externalOrderId: isDirectionalText }),
      ),
      footerNote: isOptionalText,
      thankYou: orNull(isSemanticLabel),
      taxIncluded: isSemanticLabel,
    }),
  },
});

/**
 * A plain set of checks rather than a finished one, so that both order headers can spread it and
 * add their own: the kitchen ticket its station, table, customer and notes, the slip its title. A
 * change here affects both documents.
 */
const orderHeaderFields = {
  banner: isSemanticLabel,
  orderNumberLabel: isSemanticLabel,
  orderNumber: isDirectionalText,
  orderType: orNull(recordOf({ label: isSemanticLabel, value: isDirectionalText, code: isText })),
  timeLabel: isSemanticLabel,
  timestamp: isDirectionalText,
};

/**
 * Shared by kitchen tickets and delivery slips, whose rows come from the same function. An addon
 * without a quantity to show has no such key, whereas special instructions must be there, as null
 * if there are none.
 */
const isTicketItems = recordOf({
  rows: listOf(
    recordOf({
      quantity: isNumber,
      name: isDirectionalText,
      addons: listOf(recordOf({ text: isText, direction: isDirection, quantity: orAbsent(isNumber) })),
      specialInstructions: isOptionalText,
    }),
  ),
});

/**
 * The order notes are the one header field that may be either null or absent: the builder writes
 * null, but a ticket without the key is accepted too.
 */
const kotShape = documentOf<KotDocument['blocks'][number]['kind']>({
  maxLanguages: 1,
  // Joining with commas compares number, names and order at once, so a swapped pair or a third
  // block is refused.
  arrangement: (kinds) => kinds.join() === 'kot-header,kot-items',
  blocks: {
    'kot-header': recordOf({
      ...orderHeaderFields,
      stationLabel: isSemanticLabel,
      stationName: isDirectionalText,
      table: orNull(isLabelledName),
      customer: orNull(isLabelledName),
      orderNotes: orAbsent(orNull(recordOf({ label: isSemanticLabel, text: isDirectionalText }))),
    }),
    'kot-items': isTicketItems,
  },
});

/**
 * Matches the block kinds joined by commas. Notes and payment may each be missing but not
 * repeated, and payment cannot come before notes. The anchors refuse extra blocks at either end:
 * header, contact and items pass, while the same list without items does not. With no g flag, the
 * expression keeps no position between tests and can be shared.
 */
const SLIP_ARRANGEMENT =
  /^delivery-slip-header,delivery-slip-contact,(delivery-slip-notes,)?(delivery-slip-payment,)?delivery-slip-items$/;

/**
 * The allowed statuses are spread from the same list that gives the status type, so a status added
 * there is accepted here without another edit. An address source must be null or one of two names.
 */
const slipShape = documentOf<DeliverySlipBlock['kind']>({
  maxLanguages: 1,
  // The join must use the default comma, which the expression expects between kinds.
  arrangement: (kinds) => SLIP_ARRANGEMENT.test(kinds.join()),
  blocks: {
    'delivery-slip-header': recordOf({ ...orderHeaderFields, title: isSemanticLabel }),
    'delivery-slip-contact': recordOf({
      name: isOptionalText,
      phone: isOptionalText,
      address: isOptionalText,
      addressSource: oneOf(null, 'order', 'customer'),
      addressTruncatedChars: isNumber,
      nameLabel: isSemanticLabel,
      phoneLabel: isSemanticLabel,
      addressLabel: isSemanticLabel,
    }),
    'delivery-slip-notes': recordOf({
      note: isOptionalText,
      label: isSemanticLabel,
      noteTruncatedChars: isNumber,
      deliveryNote: isOptionalText,
      deliveryNoteLabel: isSemanticLabel,
      deliveryNoteTruncatedChars: isNumber,
    }),
    'delivery-slip-payment': recordOf({
      status: oneOf(...SLIP_PAYMENT_STATUSES),
      label: isSemanticLabel,
      methodLabel: orAbsent(isSemanticLabel),
      methodName: orAbsent(isDirectionalText),
      amountText: isDirectionalText,
      detailsText: orAbsent(isDirectionalText),
    }),
    'delivery-slip-items': isTicketItems,
  },
});

/** Whether a value from the screens is a whole bill: each of the eight blocks once, in any order. */
export function isPrintDocument(value: unknown): value is PrintDocument {
  return billShape(value);
}

/**
 * The compiler takes the type from this answer without comparing it with the shape, so the two
 * have to be changed together.
 */
export function isKotDocument(value: unknown): value is KotDocument {
  return kotShape(value);
}

/** Exported for tests; the register does not call it. */
export function isDeliverySlipDocument(value: unknown): value is DeliverySlipDocument {
  return slipShape(value);
}
