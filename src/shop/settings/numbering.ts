/*
 * Reads, checks and saves how orders and bills are numbered. The two include flags are not taken
 * straight from storage: shared rules combine each with its reset option, which can override an
 * "off". A save first checks the fields, then in one transaction writes what was sent, reads the
 * resulting numbering and writes the effective flags back.
 */
import { withTxn } from '../../db/connection.ts';
import { getSettingValue, isSettingNotFalse, settingText, upsertSettings } from '../../db/settings/settings-store.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { invoiceNumberIncludesPeriod, orderNumberIncludesDate } from '../../rules/orders/document-numbers.ts';
import { refuse } from '../../rules/refusal.ts';
import { asSent, boolFlag } from './values.ts';

/**
 * The type below is derived from this list, and the reader, the check and its message use it too,
 * so a new period is added here.
 */
const INVOICE_RESET_PERIODS = ['never', 'daily', 'monthly', 'financial_year'] as const;
export type InvoiceResetPeriod = (typeof INVOICE_RESET_PERIODS)[number];

/** Prefix, stamp and counter are joined with hyphens, so a prefix may hold no separator of its own. */
const ORDER_NUMBER_PREFIX_PATTERN = /^[A-Za-z0-9]{0,12}$/;

const PREFIX_KEYS = ['order_number_prefix', 'invoice_number_prefix'];

/** The highest value of each. */
const FINANCIAL_YEAR_START = { invoice_financial_year_start_month: 12, invoice_financial_year_start_day: 31 };

/** How orders and bills are numbered, with the stamp flags as they take effect. */
export interface OrderNumbering {
  order_number_prefix: string;
  order_number_include_date: boolean;
  order_number_reset_daily: boolean;
  invoice_number_prefix: string;
  invoice_number_include_period: boolean;
  invoice_number_reset_period: InvoiceResetPeriod;
  invoice_financial_year_start_month: number;
  invoice_financial_year_start_day: number;
}

/**
 * Out of range means the fallback, not the nearest bound: with 1 to 12 and a fallback of 4, '7'
 * gives 7 and '13' gives 4. Missing text and text without a leading number parse to NaN, which
 * fails both comparisons and also gives the fallback.
 */
function parseBoundedInt(text: string | null, min: number, max: number, fallback: number): number {
  const value = Number.parseInt(text ?? '', 10);
  return value >= min && value <= max ? value : fallback;
}

/**
 * Month and day fall back separately. With neither stored, the callers' fallbacks of 4 and 1 make
 * the year start on 1 April.
 */
function storedYearStart(key: keyof typeof FINANCIAL_YEAR_START, fallback: number): number {
  return parseBoundedInt(getSettingValue(key), 1, FINANCIAL_YEAR_START[key], fallback);
}

export function getOrderNumbering(): OrderNumbering {
  const resetDaily = isSettingNotFalse('order_number_reset_daily');
  const storedPeriod = getSettingValue('invoice_number_reset_period');
  // Settled before the result is built, because the rule for the period flag needs a known period.
  // A missing or unknown one counts as 'daily'.
  const period = isOneOf(INVOICE_RESET_PERIODS, storedPeriod) ? storedPeriod : 'daily';
  return {
    order_number_prefix: getSettingValue('order_number_prefix') ?? 'ORD',
    order_number_include_date: orderNumberIncludesDate(isSettingNotFalse('order_number_include_date'), resetDaily),
    order_number_reset_daily: resetDaily,
    invoice_number_prefix: getSettingValue('invoice_number_prefix') ?? 'INV',
    invoice_number_include_period: invoiceNumberIncludesPeriod(
      isSettingNotFalse('invoice_number_include_period'),
      period,
    ),
    invoice_number_reset_period: period,
    invoice_financial_year_start_month: storedYearStart('invoice_financial_year_start_month', 4),
    invoice_financial_year_start_day: storedYearStart('invoice_financial_year_start_day', 1),
  };
}

function checkNumbering(fields: Fields): void {
  for (const key of PREFIX_KEYS) {
    // The pattern accepts zero characters, so an empty prefix is valid; 'INV-' is refused for its
    // hyphen.
    if (fields[key] !== undefined && !ORDER_NUMBER_PREFIX_PATTERN.test(settingText(fields[key]))) {
      refuse(400, `${key} must be up to 12 letters and numbers only`);
    }
  }
  const period = fields.invoice_number_reset_period;
  if (period !== undefined && !isOneOf(INVOICE_RESET_PERIODS, period)) {
    refuse(400, `invoice_number_reset_period must be one of ${INVOICE_RESET_PERIODS.join(', ')}`);
  }
  for (const [key, max] of Object.entries(FINANCIAL_YEAR_START)) {
    if (fields[key] === undefined) continue;
    const text = settingText(fields[key]);
    // parseInt stops at the first character that is not a digit, so its result is compared with
    // the strict reading: '4.5' parses as 4 but reads as 4.5, and is refused. A value out of range
    // gives NaN, which equals nothing, so month '13' is refused as well.
    if (parseBoundedInt(text, 1, max, Number.NaN) !== Number(text)) {
      refuse(400, `${key} must be a whole number between 1 and ${max}`);
    }
  }
}

export function saveOrderNumbering(fields: Fields): OrderNumbering {
  checkNumbering(fields);
  // The first write must come before the read, since the effective flags depend on the reset
  // options just sent. The transaction keeps the two writes together, so a failure in between
  // cannot leave new options beside old flags.
  return withTxn(() => {
    upsertSettings({
      ...asSent(fields, [...PREFIX_KEYS, 'invoice_number_reset_period', ...Object.keys(FINANCIAL_YEAR_START)]),
      order_number_include_date: boolFlag(fields.order_number_include_date),
      order_number_reset_daily: boolFlag(fields.order_number_reset_daily),
      invoice_number_include_period: boolFlag(fields.invoice_number_include_period),
    });
    // Store the flags that are in effect. An overridden "off" would otherwise return when the reset option changes.
    const numbering = getOrderNumbering();
    const { order_number_include_date, invoice_number_include_period } = numbering;
    upsertSettings({ order_number_include_date, invoice_number_include_period });
    return numbering;
  });
}
