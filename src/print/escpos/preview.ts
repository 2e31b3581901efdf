import iconv from 'iconv-lite';
import { ESC, FS, GS, LINE_FEED } from './commands.ts';

const THERMAL_CODE_PAGE_BY_ID = new Map([
  [0, 'cp437'],
  [2, 'cp850'],
  [16, 'windows1252'],
  [19, 'cp858'],
]);

const CARRIAGE_RETURN = 0x0d;

function decodeThermalPreviewBytes(run: readonly number[], codePage: string): string {
  return iconv.decode(Buffer.from(run), codePage, { stripBOM: false });
}

/** Converts the encoder's bytes back to plain text for the screen. Styles, cuts and images are left out. */
export function escPosToText(bytes: Uint8Array): string {
  let text = '';
  let run: number[] = [];
  let codePage = 'utf8';
  const flush = (lineFeeds = 0) => {
    text += decodeThermalPreviewBytes(run, codePage) + '\n'.repeat(lineFeeds);
    run = [];
  };
  const word = (at: number) => (bytes[at] ?? 0) + (bytes[at + 1] ?? 0) * 256;

  /** Handles the command or character at a position, and gives its length in bytes. */
  const consume = (at: number): number => {
    const [byte = 0, second = 0, third] = bytes.subarray(at, at + 3);
    const command = String.fromCharCode(second);
    if (byte === ESC) {
      if (command === '@' || command === 't') {
        flush();
        codePage = (command === 't' && THERMAL_CODE_PAGE_BY_ID.get(third ?? -1)) || 'utf8';
      } else if (command === 'd') flush(third);
      return 't!Ead'.includes(command) ? 3 : 2;
    }
    if (byte === GS && command === 'V') {
      flush();
      return third === 0x41 || third === 0x42 ? 4 : 3;
    }
    if (byte === GS && command === 'v' && third === 0x30) {
      flush();
      return 8 + word(at + 4) * word(at + 6);
    }
    if (byte === FS) return 2;
    if (byte === LINE_FEED) flush(1);
    else if (byte !== CARRIAGE_RETURN) run.push(byte);
    return 1;
  };

  for (let at = 0; at < bytes.length; ) at += consume(at);
  flush();
  return text.replace(/\n+$/, '');
}
