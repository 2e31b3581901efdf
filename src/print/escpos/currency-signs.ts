/** The ASCII text that replaces a currency sign on a printer that lacks it. */
export const CURRENCY_ASCII_MAP: ReadonlyMap<string, string> = new Map([
  ['₹', 'Rs'],
  ['₨', 'Rs'],
  ['€', 'EUR'],
  ['£', 'GBP'],
  ['¥', 'Yen'],
  ['₩', 'KRW'],
  ['₺', 'TRY'],
  ['₫', 'VND'],
  ['₪', 'ILS'],
  ['₽', 'RUB'],
  ['฿', 'THB'],
  ['₱', 'PHP'],
  ['₴', 'UAH'],
  ['₦', 'NGN'],
  ['₵', 'GHS'],
  ['₡', 'CRC'],
  ['₲', 'PYG'],
  ['\u062F.\u0625', 'AED'],
  ['\uFDFC', 'SAR'],
  ['\u0631\u06CC\u0627\u0644', 'IRR'],
  ['৳', 'BDT'],
  ['E£', 'EGP'],
]);

/** Longest sign first, so that "E£" wins over "£". */
const CURRENCY_TOKEN_PATTERN = [...CURRENCY_ASCII_MAP.keys()]
  .sort((a, b) => b.length - a.length)
  .map((sign) => sign.replace('.', '\\.'))
  .join('|');
const CURRENCY_TOKEN_RE = new RegExp(CURRENCY_TOKEN_PATTERN, 'g');

export function normalizeCurrencyToAscii(text: string): string {
  return text.replace(CURRENCY_TOKEN_RE, (sign) => CURRENCY_ASCII_MAP.get(sign) ?? sign);
}

export function withoutCurrencySigns(text: string): string {
  return text.replace(CURRENCY_TOKEN_RE, '');
}
