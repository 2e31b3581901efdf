/**
 * Token lines: what every layout writes and the encoder reads. A token line is a whole-line control ("{INIT}", "{FEED}",
 * "{CUT}"), a raw-bytes line, or one line of text whose brace tokens style all of it.
 */
const TOKEN_NAME = '/?(?:CENTER|BOLD|DOUBLE_HEIGHT|DOUBLE_WIDTH|FONT_B)|CUT|FEED|INIT|STORE_NAME|FINANCIAL';
const TOKEN = new RegExp(`\\{(?:${TOKEN_NAME})\\}`, 'g');
/** Also the spellings that transliteration would turn into a token on the way to the printer. */
const TOKEN_LOOKALIKE = new RegExp(`\\{(${TOKEN_NAME.replaceAll('C', '[CÇ]').replaceAll('E', '[EË]')})\\}`, 'g');
const RAW_BYTES_OPENER_LOOKALIKE = /\{(?=RAW_BYT[EË]S:)/g;
const RAW_BYTES_LINE = /^\{RAW_BYTES:([A-Za-z0-9+/]*={0,2})\}$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the bytes that a printer takes as commands
const CONTROL_CHARACTER = /[\u0000-\u001F\u007F]/g;

export const centered = (text: string) => `{CENTER}${text}{/CENTER}`;
export const bold = (text: string) => `{BOLD}${text}{/BOLD}`;
export const doubleHeight = (text: string) => `{DOUBLE_HEIGHT}${text}{/DOUBLE_HEIGHT}`;
export const doubleWidth = (text: string) => `{DOUBLE_WIDTH}${text}{/DOUBLE_WIDTH}`;
export const fontB = (text: string) => `{FONT_B}${text}{/FONT_B}`;

export function stripTokens(line: string): string {
  return line.replace(TOKEN, '');
}

export function tokensIn(line: string): string[] {
  return line.match(TOKEN) ?? [];
}

export function stripControlCharacters(text: string): string {
  return text.replace(CONTROL_CHARACTER, '');
}

export function rawBytesLine(bytes: Uint8Array): string {
  return `{RAW_BYTES:${btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))}}`;
}

/** The Base64 text of a raw-bytes line; null unless the whole line is one. */
export function rawBytesOf(line: string): string | null {
  return RAW_BYTES_LINE.exec(line)?.[1] ?? null;
}

/** Cleans outside text for a token line: the result holds no command byte, and nothing that can act as a token. */
export function safePrinterText(value: unknown): string {
  return stripControlCharacters(String(value ?? '').replace(/[\t\r\n]+/g, ' '))
    .replace(TOKEN_LOOKALIKE, '{ $1 }')
    .replace(RAW_BYTES_OPENER_LOOKALIKE, '{ ');
}
