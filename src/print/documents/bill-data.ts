// What a bill document is built from. Amounts are in major units; a text is empty when there is nothing to print.

export interface PrintOrderLine {
  /** The product name with its variant heading. */
  readonly productName: string;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly total: number;
  /** `price` is the add-on's amount for the whole line. */
  readonly addons: readonly { readonly name: string; readonly price: number; readonly quantity: number }[];
  readonly specialInstructions: string;
}

export interface PrintOrder {
  readonly orderNumber: string;
  /** Database timestamp text. */
  readonly createdAt: string;
  readonly tableName: string;
  readonly onlinePlatform: string;
  readonly externalOrderId: string;
  readonly deliveryAddress: string;
  readonly items: readonly PrintOrderLine[];
}

export interface PrintPayment {
  readonly method: string;
  readonly amount: number;
  readonly tendered?: number;
  readonly change?: number;
}

export interface PrintTaxComponent {
  readonly title: string;
  readonly rate: number | null;
  readonly amount: number;
}

export interface RefundSnapshot {
  /** Empty for a refund that names no order line. */
  readonly itemName: string;
  readonly amount: number;
}

export interface PrintBill {
  readonly billNumber: string;
  readonly subtotal: number;
  readonly discountAmount: number;
  readonly taxAmount: number;
  readonly total: number;
  readonly serviceCharge?: number;
  readonly deliveryCharge: number;
  readonly packagingCharge: number;
  readonly chargesBreakdown: string | null;
  readonly taxComponents: readonly PrintTaxComponent[];
  readonly payments: readonly PrintPayment[];
  readonly pointsEarned: number;
  readonly pointsRedeemed: number;
  readonly pointsBalance: number | null;
  readonly refunds: readonly RefundSnapshot[];
}

export interface PrintBusiness {
  readonly name: string;
  readonly address: string;
  readonly phone: string;
  readonly taxRegistrationNumber: string;
  /** The country's own name for the tax id. */
  readonly taxIdLabel: string;
  readonly instagramHandle: string;
  readonly footerNote: string;
  readonly customerName: string;
  /** As it is to print: already masked when masking is wanted. */
  readonly customerPhone: string;
  readonly showName: boolean;
  readonly showAddress: boolean;
  readonly showPhone: boolean;
  readonly showTaxId: 'force' | 'never' | 'auto';
  readonly showTaxBreakdown: boolean;
  readonly showTableNumber: boolean;
  readonly showCustomerName: boolean;
  readonly showCustomerPhone: boolean;
  readonly showLogo: boolean;
  readonly receiptLogo: string;
  readonly receiptLogoRaster: string;
}

export interface PrintData {
  readonly isReprint: boolean;
  readonly order: PrintOrder;
  readonly bill: PrintBill;
  readonly business: PrintBusiness;
}
