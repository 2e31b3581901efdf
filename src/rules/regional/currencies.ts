const POPULAR_CURRENCY_CODES = ['USD', 'EUR', 'GBP', 'AED', 'AUD', 'CAD', 'SGD', 'JPY'] as const;

const CURRENCY_CODE_PATTERN = /^[A-Z]{3}$/;

/** "No currency" and the testing code. */
const RESERVED_CODES = ['XXX', 'XTS'];

/**
 * Every currency whose standard number of decimals is not two. The table is fixed here instead of asked of `Intl`,
 * whose data changes between runtime versions: a changed entry would rescale every stored minor-unit amount.
 */
const CODES_BY_FRACTION_DIGITS: ReadonlyArray<readonly [digits: number, codes: string]> = [
  [0, 'AFN ALL BIF CLP DJF GNF IQD IRR ISK JPY KMF KPW KRW LAK LBP MGA MMK PYG RWF SLL SOS SYP UGX VND VUV XAF XOF'],
  [0, 'XPF YER ADP BYR ESP ITL LUF MGF MRO STD TMM TRL UYI ZMK ZWD'],
  [3, 'BHD JOD KWD LYD OMR TND'],
  [4, 'CLF UYW'],
];

const STANDARD_FRACTION_DIGITS = new Map(
  CODES_BY_FRACTION_DIGITS.flatMap(([digits, codes]) => codes.split(' ').map((code) => [code, digits] as const)),
);

/** The decimals a currency is customarily written with, in whatever case the code comes; 2 for an unknown one. */
export function standardFractionDigits(currency: string): number {
  return STANDARD_FRACTION_DIGITS.get(currency.toUpperCase()) ?? 2;
}

/** The decimals to which the store rounds its money. Pesos are counted whole, and rials to two places. */
export function getCurrencyFractionDigits(currency: unknown): number {
  if (typeof currency !== 'string') return 2;
  if (currency === 'COP') return 0;
  if (currency === 'IRR') return 2;
  return standardFractionDigits(currency);
}

/** Minor units in one major unit: 1 for JPY, 100 for USD, 1000 for KWD. */
export function getCurrencyMinorUnitFactor(currency: unknown): number {
  return 10 ** getCurrencyFractionDigits(currency);
}

/** Whether a value has the stored form of a currency code. It need not name a real currency. */
export function isSyntacticallyValidCurrencyCode(value: unknown): value is string {
  return typeof value === 'string' && CURRENCY_CODE_PATTERN.test(value);
}

/** A typed code in its stored form, or null when it is not three letters. */
export function canonicalCurrencyCode(value: unknown): string | null {
  const code = typeof value === 'string' ? value.trim().toUpperCase() : null;
  return isSyntacticallyValidCurrencyCode(code) ? code : null;
}

/** The currencies a store may be configured with. */
function listSupportedCurrencyCodes(): string[] {
  try {
    return Intl.supportedValuesOf('currency')
      .map((code) => code.toUpperCase())
      .filter((code) => CURRENCY_CODE_PATTERN.test(code) && !RESERVED_CODES.includes(code));
  } catch {
    return [...POPULAR_CURRENCY_CODES];
  }
}

export function normalizeSupportedCurrencyCode(value: unknown): string | null {
  const code = canonicalCurrencyCode(value);
  return code !== null && listSupportedCurrencyCodes().includes(code) ? code : null;
}

export function isSupportedCurrencyCode(value: unknown): boolean {
  return normalizeSupportedCurrencyCode(value) !== null;
}

/** Exported for the screens. */
export function getCurrencyDisplayName(code: string, locale: string): string {
  try {
    return new Intl.DisplayNames([locale], { type: 'currency' }).of(code) || code;
  } catch {
    return code;
  }
}
