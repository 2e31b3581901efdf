import type { DirectionalText, DocumentOf, LabelledAmount, LabelledValue, SemanticLabel } from './values.ts';

export interface ZAmount {
  readonly label: SemanticLabel;
  readonly cents: number;
}

export interface ZSection<Row> {
  readonly heading: SemanticLabel;
  /** Printed in place of the rows when there are none. */
  readonly none: SemanticLabel;
  readonly rows: readonly Row[];
}

/** The sales of one payment method or one staff member; `method` holds the name of either. */
export interface ZSalesRow {
  readonly method: string;
  readonly label: SemanticLabel;
  /** Holds "{count}". */
  readonly countLabel: SemanticLabel;
  readonly count: number;
  readonly totalCents: number;
}

export interface ZStaffPay {
  readonly heading: SemanticLabel;
  readonly name: DirectionalText;
  readonly hours: { readonly label: SemanticLabel; readonly minutes: number };
  readonly shift: ZAmount | null;
  readonly hourly: (ZAmount & { readonly rateCents: number }) | null;
  readonly sales: (ZAmount & { readonly bps: number }) | null;
  readonly bonus: ZAmount | null;
  readonly total: ZAmount;
}

export interface ZCashLine extends ZAmount {
  /** Not applied to `cents`. */
  readonly sign: '+' | '-' | '';
}

export interface ZCashCheck {
  readonly heading: SemanticLabel;
  readonly lines: readonly ZCashLine[];
  readonly expected: ZAmount;
  readonly counted: ZAmount;
  /** The label says short or over; `cents` is never negative. */
  readonly verdict: ZAmount;
  readonly hint: SemanticLabel | null;
}

export interface ZDayProfit {
  readonly heading: SemanticLabel;
  readonly cashTotal: ZAmount;
  readonly tax: ZAmount;
  readonly bonus: ZAmount;
  readonly ingredientCost: ZAmount;
  readonly expenses: ZAmount;
  readonly payroll: ZAmount;
  readonly netProfit: ZAmount;
  /** The label holds "{count}". */
  readonly costPartial: { readonly label: SemanticLabel; readonly count: number } | null;
  /** The label holds "{amount}". */
  readonly salaryExpensesSkipped: ZAmount | null;
  readonly payrollUnavailable: SemanticLabel | null;
  readonly adjustedAfterClose: SemanticLabel | null;
}

/** The paper record of a day or shift close. Money is unformatted: minor units, but major units in the tax rows. */
export interface ZReportDocument extends Omit<DocumentOf<never>, 'blocks'> {
  readonly header: {
    readonly title: SemanticLabel;
    readonly zNumber: DirectionalText;
    readonly reprintMarker: SemanticLabel | null;
    readonly businessName: DirectionalText | null;
    readonly businessAddress: DirectionalText | null;
    readonly taxRegistrationNumber: DirectionalText | null;
  };
  readonly period: readonly LabelledValue[];
  readonly openingFloat: ZAmount;
  readonly cashMovements: {
    readonly heading: SemanticLabel;
    readonly payIn: ZAmount;
    readonly payOut: ZAmount;
    readonly safeDrop: ZAmount;
  };
  readonly payments: ZSection<ZSalesRow>;
  readonly refunds: {
    readonly heading: SemanticLabel;
    readonly countLabel: SemanticLabel;
    readonly count: number;
    readonly totalLabel: SemanticLabel;
    readonly totalCents: number;
  };
  readonly tax: ZSection<LabelledAmount>;
  readonly staff: ZSection<ZSalesRow>;
  readonly items: ZSection<{ readonly label: SemanticLabel; readonly quantity: number; readonly totalCents: number }>;
  readonly stock: ZSection<{ readonly label: SemanticLabel; readonly quantity: number }>;
  readonly staffPay: ZStaffPay | null;
  readonly cash: { readonly expected: ZAmount; readonly counted: ZAmount; readonly variance: ZAmount };
  readonly cashCheck: ZCashCheck;
  readonly dayProfit: ZDayProfit | null;
  readonly operator: {
    readonly label: SemanticLabel;
    readonly name: DirectionalText | null;
    readonly signatureLabel: SemanticLabel;
  };
  readonly footer: SemanticLabel;
}
