import type { TextDirection } from '../text/direction.ts';
import type {
  Block,
  DirectionalText,
  DocumentOf,
  LabelledAmount,
  LabelledName,
  LabelledValue,
  SemanticLabel,
} from './values.ts';

// The till's screens build this document too and send it over for raster printing, so field names and the
// difference between null and absent are a contract. Amounts are in major units.

/** The blocks of a bill in their standard order. */
export const BILL_BLOCK_KINDS = [
  'business-header',
  'customer',
  'document-meta',
  'item-table',
  'totals',
  'tax-breakdown',
  'payments',
  'message',
] as const;

export type BillBlockKind = (typeof BILL_BLOCK_KINDS)[number];

export interface BusinessHeaderBlock extends Block<'business-header'> {
  readonly logo: string | null;
  readonly logoRaster: string | null;
  readonly name: DirectionalText | null;
  readonly address: DirectionalText | null;
  readonly phone: DirectionalText | null;
  readonly instagramHandle: DirectionalText | null;
  readonly taxId: LabelledValue | null;
  readonly phoneLabel: SemanticLabel | null;
}

export interface CustomerBlock extends Block<'customer'> {
  readonly heading: SemanticLabel | null;
  readonly name: DirectionalText | null;
  readonly phone: DirectionalText | null;
  readonly address: DirectionalText | null;
  readonly nameLabel: SemanticLabel;
  readonly phoneLabel: SemanticLabel;
  readonly addressLabel: SemanticLabel;
}

export interface DocumentMetaBlock extends Block<'document-meta'> {
  readonly title: SemanticLabel;
  readonly invoiceNumberLabel: SemanticLabel;
  readonly billNumberLabel: SemanticLabel;
  readonly dateLabel: SemanticLabel;
  readonly invoiceNumber: DirectionalText;
  /** Database timestamp text, which the layout formats. */
  readonly timestamp: DirectionalText;
  /** The label holds "{name}". */
  readonly table: LabelledName | null;
}

export interface ItemAddon {
  readonly name: DirectionalText;
  /** The add-on's amount for the whole line. */
  readonly price: number;
  readonly quantity?: number;
}

export interface ItemRow {
  readonly direction: TextDirection;
  readonly name: DirectionalText;
  readonly quantity: number;
  readonly unitPrice?: number;
  readonly amount: number;
  readonly addons: readonly ItemAddon[];
  readonly specialInstructions: DirectionalText | null;
}

export interface ItemTableBlock extends Block<'item-table'> {
  readonly header: Readonly<Record<'item' | 'quantity' | 'rate' | 'amount', SemanticLabel>>;
  readonly noteLabel: SemanticLabel;
  readonly rows: readonly ItemRow[];
}

export interface TaxLine extends LabelledAmount {
  /** A percentage. */
  readonly rate: number | null;
}

export interface TaxBreakdownBlock extends Block<'tax-breakdown'> {
  readonly heading: SemanticLabel;
  readonly lines: readonly TaxLine[];
}

export interface PointsRow {
  readonly label: SemanticLabel;
  readonly points: number;
}

export interface RefundSummary {
  readonly heading: SemanticLabel;
  readonly lines: readonly { readonly name: DirectionalText; readonly amount: number }[];
  readonly total: LabelledAmount;
  readonly netTotal: LabelledAmount;
}

export interface TotalsBlock extends Block<'totals'> {
  readonly subtotal: LabelledAmount;
  readonly discount: LabelledAmount | null;
  readonly tax: LabelledAmount | null;
  readonly serviceCharge: LabelledAmount | null;
  readonly deliveryCharge: LabelledAmount | null;
  readonly packagingCharge: LabelledAmount | null;
  /** The bill's stored list of applied charges, passed through unread. */
  readonly chargesBreakdown: string | null;
  readonly grandTotal: LabelledAmount;
  readonly pointsRedeemed: PointsRow | null;
  readonly pointsEarned: PointsRow | null;
  readonly pointsBalance: PointsRow | null;
  readonly refund: RefundSummary | null;
}

export interface PrintedPayment extends LabelledAmount {
  readonly method: string;
  readonly tendered?: LabelledAmount;
  readonly change?: LabelledAmount;
}

export interface PaymentsBlock extends Block<'payments'> {
  readonly heading: SemanticLabel;
  readonly lines: readonly PrintedPayment[];
}

export interface MessageBlock extends Block<'message'> {
  readonly reprintBanner: SemanticLabel | null;
  readonly onlineOrderBanner: {
    readonly label: SemanticLabel;
    readonly platform: DirectionalText;
    readonly externalOrderId: DirectionalText;
  } | null;
  readonly footerNote: DirectionalText | null;
  readonly thankYou: SemanticLabel | null;
  readonly taxIncluded: SemanticLabel;
}

export type PrintDocumentBlock =
  | BusinessHeaderBlock
  | CustomerBlock
  | DocumentMetaBlock
  | ItemTableBlock
  | TotalsBlock
  | TaxBreakdownBlock
  | PaymentsBlock
  | MessageBlock;

/** A bill. As built it holds one block of each kind; a merchant template may drop and reorder them. */
export type PrintDocument = DocumentOf<readonly PrintDocumentBlock[]>;
