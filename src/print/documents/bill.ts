/*
 * Turns the plain data of one bill into a document of eight labelled blocks, ready for a layout.
 * The entry function first settles the questions that concern several blocks, namely whether the
 * bill carries tax and which components are itemised, and hands the answers to one builder per
 * block. Each builder gets the same wording object, which supplies labels and text direction for
 * the chosen languages. A builder returns its block even when there is nothing to show in it:
 * single fields become null and lists become empty, so the document keeps its full shape.
 */
import type { PrintConceptId } from '../labels/concepts.ts';
import type { PrintBill, PrintBusiness, PrintData, PrintOrder, PrintPayment, PrintTaxComponent } from './bill-data.ts';
import type {
  BusinessHeaderBlock,
  CustomerBlock,
  DocumentMetaBlock,
  ItemTableBlock,
  MessageBlock,
  PaymentsBlock,
  PrintDocument,
  PrintedPayment,
  TaxBreakdownBlock,
  TotalsBlock,
} from './bill-document.ts';
import { projectCashTender } from './payments.ts';
import { buildRefundSummary } from './refunds.ts';
import type { LabelContext } from './values.ts';
import { documentHead, figure, literalLabel, type Wording, wordingOf } from './wording.ts';

/** Decides what is printed on a bill. Amounts are copied, never computed, except for the refund summary's two sums. */
export function buildBillDocument(data: PrintData, context: LabelContext): PrintDocument {
  const { order, bill, business } = data;
  const words = wordingOf(context);
  // Components of zero are dropped before anything else looks at them, so a lone VAT of 0 gives
  // neither a breakdown line nor the tax invoice title.
  const components = bill.taxComponents.filter(({ amount }) => figure(amount) !== 0);
  // Either source is enough, since a bill may hold a tax sum without components. This looks at the
  // components before the breakdown switch is applied, so hiding the breakdown does not change the
  // title or the tax id.
  const hasTax = figure(bill.taxAmount) !== 0 || components.length > 0;
  // An empty breakdown also tells the totals to show the tax sum. With tax of 1 and one component
  // of 1, the bill shows either the breakdown line or the totals row, not both.
  const breakdown = business.showTaxBreakdown ? components : [];
  return {
    ...documentHead(context),
    blocks: [
      businessHeader(business, hasTax, words),
      customer(data, words),
      documentMeta(data, hasTax, words),
      itemTable(order, words),
      totals(bill, breakdown.length > 0, words),
      taxBreakdown(breakdown, words),
      payments(bill, words),
      message(data, words),
    ],
  };
}

/** A courier needs the guest's number even where receipts otherwise leave it off. */
export function shouldShowCustomerNumber(visibility: {
  readonly showOnReceipts: boolean;
  readonly alwaysForDeliveryOrders: boolean;
  readonly orderType: string;
}): boolean {
  // The order type is trimmed but compared with case, so " delivery " matches and "Delivery" does
  // not. The bill builder does not call this; it reads the ready answer from `showCustomerPhone`.
  return (
    visibility.showOnReceipts || (visibility.alwaysForDeliveryOrders && visibility.orderType.trim() === 'delivery')
  );
}

function businessHeader(business: PrintBusiness, hasTax: boolean, words: Wording): BusinessHeaderBlock {
  // With "never" both tests fail, even on a taxed bill. "force" prints the id without tax, but an
  // empty registration number still leaves it out.
  const wantsTaxId = business.showTaxId === 'force' || (business.showTaxId === 'auto' && hasTax);
  const taxId = wantsTaxId ? words.optionalText(business.taxRegistrationNumber) : null;
  const phone = business.showPhone ? words.optionalText(business.phone) : null;
  // The logo fields end in `|| null` because a switched-off logo yields false and an unset one an
  // empty string, and the block's contract knows just text or null. The phone and tax id labels
  // depend on their values, so no label is left standing alone.
  return {
    kind: 'business-header',
    direction: words.direction,
    logo: (business.showLogo && business.receiptLogo) || null,
    logoRaster: (business.showLogo && business.receiptLogoRaster) || null,
    name: business.showName ? words.optionalText(business.name) : null,
    address: business.showAddress ? words.optionalText(business.address) : null,
    phone,
    instagramHandle: words.optionalText(business.instagramHandle),
    taxId: taxId && { label: literalLabel(business.taxIdLabel || 'Tax ID'), value: taxId },
    phoneLabel: phone && words.label('receipt.phone'),
  };
}

function customer({ order, business }: PrintData, words: Wording): CustomerBlock {
  // Trimmed first, so that an address of blanks becomes null. The heading hangs on the address
  // alone: a customer's name without an address prints with no heading.
  const address = words.optionalText(order.deliveryAddress.trim());
  return {
    kind: 'customer',
    direction: words.direction,
    heading: address && words.label('print.customerDetails'),
    name: business.showCustomerName ? words.optionalText(business.customerName) : null,
    phone: business.showCustomerPhone ? words.optionalText(business.customerPhone) : null,
    address,
    nameLabel: words.label('pos.customer'),
    phoneLabel: words.label('print.numberShort'),
    addressLabel: words.label('print.deliverySlip.address'),
  };
}

function documentMeta({ order, bill, business }: PrintData, hasTax: boolean, words: Wording): DocumentMetaBlock {
  // The label and the name go together: when the switch is off or the table has no name, the whole
  // field is null, not absent, as the guard demands.
  const table = business.showTableNumber ? words.optionalText(order.tableName) : null;
  return {
    kind: 'document-meta',
    direction: words.direction,
    title: words.label(hasTax ? 'print.taxInvoiceTitle' : 'print.invoiceTitle'),
    invoiceNumberLabel: words.label('print.invoiceNumber'),
    billNumberLabel: words.label('receipt.billNumber'),
    dateLabel: words.label('receipt.date'),
    invoiceNumber: words.text(bill.billNumber || order.orderNumber),
    timestamp: words.text(order.createdAt),
    table: table && { label: words.label('pos.tableLabel'), name: table },
  };
}

/**
 * Copies each line as it stands. The line's total already includes its add-ons, and an add-on's
 * price is for the whole line, so a layout must not multiply it by the quantity or add it to the
 * amount again.
 */
function itemTable(order: PrintOrder, words: Wording): ItemTableBlock {
  return {
    kind: 'item-table',
    direction: words.direction,
    header: {
      item: words.label('receipt.item'),
      quantity: words.label('receipt.qty'),
      rate: words.label('receipt.rate'),
      amount: words.label('receipt.amount'),
    },
    noteLabel: words.label('print.note'),
    rows: order.items.map((line) => ({
      direction: words.direction,
      name: words.text(line.productName),
      quantity: line.quantity,
      unitPrice: line.unitPrice,
      amount: line.total,
      addons: line.addons.map(({ name, price, quantity }) => ({ name: words.text(name), price, quantity })),
      specialInstructions: words.optionalText(line.specialInstructions),
    })),
  };
}

/**
 * `showsBreakdown` must be true just when the breakdown block has lines; otherwise the tax would
 * be printed twice or not at all.
 */
function totals(bill: PrintBill, showsBreakdown: boolean, words: Wording): TotalsBlock {
  const row = (id: PrintConceptId, amount: number) => ({ label: words.label(id), amount });
  // Leaves out zero but keeps negative amounts, so a service charge of -0.5 still prints.
  const unlessZero = (id: PrintConceptId, amount?: number) => (figure(amount) === 0 ? null : row(id, figure(amount)));
  const pointsRow = (id: PrintConceptId, points: number) => ({ label: words.label(id), points });
  // Subtotal and grand total are printed even at zero. Discount, redeemed points and earned points
  // need a value above zero, whereas the balance is dropped just for null or 0: a customer who is
  // 3 points short sees -3.
  return {
    kind: 'totals',
    direction: words.direction,
    subtotal: row('pos.subtotal', bill.subtotal),
    discount: bill.discountAmount > 0 ? row('pos.discount', bill.discountAmount) : null,
    tax: showsBreakdown ? null : unlessZero('pos.tax', bill.taxAmount),
    serviceCharge: unlessZero('receipt.serviceCharge', bill.serviceCharge),
    deliveryCharge: unlessZero('pos.delivery', bill.deliveryCharge),
    packagingCharge: unlessZero('pos.packaging', bill.packagingCharge),
    chargesBreakdown: bill.chargesBreakdown,
    grandTotal: row('print.grandTotal', bill.total),
    pointsRedeemed: bill.pointsRedeemed > 0 ? pointsRow('print.pointsRedeemed', bill.pointsRedeemed) : null,
    pointsEarned: bill.pointsEarned > 0 ? pointsRow('print.pointsEarned', bill.pointsEarned) : null,
    pointsBalance: bill.pointsBalance ? pointsRow('print.pointsBalance', bill.pointsBalance) : null,
    refund: buildRefundSummary(bill, words),
  };
}

/**
 * Expects the components already filtered by the caller. Their titles come from the bill's data,
 * so they are printed literally and not translated.
 */
function taxBreakdown(components: readonly PrintTaxComponent[], words: Wording): TaxBreakdownBlock {
  return {
    kind: 'tax-breakdown',
    direction: words.direction,
    heading: words.label('receipt.taxDetails'),
    lines: components.map(({ title, rate, amount }) => ({ label: literalLabel(title), rate, amount })),
  };
}

/**
 * A payment without a method has nothing to be labelled with and is left out, though its amount
 * stays in the bill's other figures.
 */
function payments(bill: PrintBill, words: Wording): PaymentsBlock {
  return {
    kind: 'payments',
    direction: words.direction,
    heading: words.label('receipt.payments'),
    lines: bill.payments.filter(({ method }) => method !== '').map((payment) => printedPayment(payment, words)),
  };
}

function printedPayment(payment: PrintPayment, words: Wording): PrintedPayment {
  const line = { method: payment.method, label: words.methodLabel(payment.method), amount: payment.amount };
  // Yields nothing for payments that are not cash and for cash paid exactly; those keep the single
  // line.
  const tender = projectCashTender(payment);
  if (!tender) return line;
  // Spreading false adds no key, so change of zero is absent instead of null. For 10 paid with 15
  // and no change given, the line gets a tendered amount but no change.
  return {
    ...line,
    tendered: { label: words.label('receipt.cashReceived'), amount: tender.tendered },
    ...(tender.change > 0 && { change: { label: words.label('pos.changeReturned'), amount: tender.change } }),
  };
}

/**
 * Either the platform or the external id brings up the online banner; the one that is missing is
 * then sent as empty text, not null. The reprint banner depends on the flag alone.
 */
function message({ isReprint, order, business }: PrintData, words: Wording): MessageBlock {
  return {
    kind: 'message',
    direction: words.direction,
    reprintBanner: isReprint ? words.label('receipt.reprint') : null,
    onlineOrderBanner:
      order.onlinePlatform || order.externalOrderId
        ? {
            label: words.label('receipt.onlineOrder'),
            platform: words.text(order.onlinePlatform),
            externalOrderId: words.text(order.externalOrderId),
          }
        : null,
    footerNote: words.optionalText(business.footerNote),
    thankYou: words.label('print.thankYouShort'),
    taxIncluded: words.label('receipt.taxIncluded'),
  };
}
