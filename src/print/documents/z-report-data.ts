// What a Z report is built from: the figures that a close stored. Money is in minor units, except in the tax rows.

/** A count or an amount as stored. What does not read as a finite number counts as 0. */
type Figure = number | string | null | undefined;

export interface ZPaymentMethodData {
  readonly method: string;
  readonly count?: Figure;
  readonly totalCents?: Figure;
  /** An alternative to `totalCents`, also in minor units. */
  readonly total?: Figure;
}

export interface ZStaffSalesData {
  readonly name?: string | null;
  readonly userId?: string | null;
  readonly orderCount?: Figure;
  readonly orders?: Figure;
  readonly revenueCents?: Figure;
  /** An alternative to `revenueCents`, also in minor units. */
  readonly revenue?: Figure;
}

export interface ZStaffPayData {
  readonly name: string;
  readonly paidMinutes: Figure;
  /** The day rate. */
  readonly shiftPayCents: Figure;
  readonly hourlyRateCents: Figure;
  readonly hourlyPayCents: Figure;
  /** The share of sales in hundredths of a percent. */
  readonly salesBps: Figure;
  readonly salesPayCents: Figure;
  readonly checkBonusCents: Figure;
  readonly totalCents: Figure;
}

export interface ZDayProfitData {
  readonly cashTotalCents: Figure;
  readonly taxCents: Figure;
  readonly bonusCents: Figure;
  readonly ingredientCostCents: Figure;
  /** Items sold without a known recipe cost. */
  readonly unknownCostQuantity: Figure;
  readonly expensesCents: Figure;
  readonly payrollCents: Figure;
  /** Salary booked as expenses and left out of the profit. */
  readonly salaryExpensesCents: Figure;
  readonly payrollUnavailable?: boolean;
  readonly adjustedAfterClose?: boolean;
  readonly netProfitCents: Figure;
}

export interface ZReportData {
  readonly zNumber: Figure;
  readonly businessDate: string;
  /** Already formatted. */
  readonly periodStart: string;
  readonly periodEnd: string;
  readonly openingFloatCents: Figure;
  readonly payInCents: Figure;
  readonly payOutCents: Figure;
  readonly safeDropCents: Figure;
  readonly paymentMethods: readonly ZPaymentMethodData[];
  readonly refundCount: Figure;
  readonly refundedCents: Figure;
  /** `amount` is in major units, as the close stores it. */
  readonly taxComponents: readonly {
    readonly title?: string | null;
    readonly label?: string | null;
    readonly amount?: Figure;
  }[];
  readonly staffSales: readonly ZStaffSalesData[];
  readonly itemsSold?: readonly { readonly name: string; readonly quantity: Figure; readonly totalCents: Figure }[];
  readonly stockLeft?: readonly { readonly name: string; readonly quantity: Figure }[];
  readonly staffPay?: ZStaffPayData | null;
  readonly expectedCashCents: Figure;
  readonly countedCashCents: Figure;
  /** Counted minus expected. */
  readonly varianceCents: Figure;
  readonly dayProfit?: ZDayProfitData | null;
  readonly closedByName: string;
  readonly businessName: string;
  readonly businessAddress: string;
  readonly taxRegistrationNumber: string;
  readonly isReprint: boolean;
}
