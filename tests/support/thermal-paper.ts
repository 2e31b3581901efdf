/** A thermal printer in software, written from the ESC/POS commands and sharing nothing with the register's encoder. */
import iconv from 'iconv-lite';

export interface PrintedLine {
  text: string;
  centred: boolean;
  bold: boolean;
  doubleWidth: boolean;
  doubleHeight: boolean;
}

/** One GS v 0 band. */
export interface PrintedImage {
  rows: number[][];
  /** By the printer, whatever the rows hold. */
  centred: boolean;
}

export interface Paper {
  /** All that was printed, from top to bottom. */
  strips: (PrintedLine | PrintedImage)[];
  lines: PrintedLine[];
  text: string[];
  /** The dots of each image, row by row. */
  images: number[][][];
  /** The payload of each QR code that was printed. */
  qrCodes: string[];
  cuts: number;
  drawerPulses: number;
}

const CODE_PAGES: Record<number, string> = { 0: 'cp437', 2: 'cp850', 16: 'windows1252', 19: 'cp858' };

interface PrinterModel {
  /** Text that is wider wraps, and an image is cut off. Without a figure, the head has no end. */
  headDots?: number;
  /** Reads text as Chinese from the start, and ESC @ does not change that. */
  startsInChinese?: boolean;
}

/** Throws on any command or control byte that a register has no reason to send. */
export function printOnPaper(
  bytes: Uint8Array,
  { headDots = Number.POSITIVE_INFINITY, startsInChinese = false }: PrinterModel = {},
): Paper {
  const paper: Paper = { strips: [], lines: [], text: [], images: [], qrCodes: [], cuts: 0, drawerPulses: 0 };
  let at = 0;
  let run: number[] = [];
  let storedSymbol = '';
  const state = { page: 'utf8', isChinese: startsInChinese, centred: false, mode: 0 };
  const next = () => bytes[at++] ?? Number.NaN;
  const word = () => next() + next() * 256;
  const bits = (byte: number) => [7, 6, 5, 4, 3, 2, 1, 0].map((bit) => (byte >> bit) & 1);

  const commands: Record<string, () => unknown> = {
    '1c2e': () => Object.assign(state, { isChinese: false }),
    '1b40': () => Object.assign(state, { page: 'utf8', centred: false, mode: 0 }),
    '1b74': () => Object.assign(state, { page: CODE_PAGES[next()] }),
    '1b61': () => Object.assign(state, { centred: next() === 1 }),
    '1b21': () => Object.assign(state, { mode: next() }),
    '1b45': next,
    '1b64': next,
    '1b70': () => [next(), word(), paper.drawerPulses++],
    '1d56': () => [next() === 66 && next(), paper.cuts++],
    '1d28': () => {
      next();
      const [, step, , ...data] = Array.from({ length: word() }, next);
      if (step === 80) storedSymbol = Buffer.from(data).toString();
      if (step === 81) paper.qrCodes.push(storedSymbol);
    },
    '1d76': () => {
      const [, width, height] = [word(), word(), word()];
      const rows = Array.from({ length: height }, () => Array.from({ length: width }, next).flatMap(bits));
      const cut = rows.map((row) => row.slice(0, headDots));
      paper.images.push(cut);
      paper.strips.push({ rows: cut, centred: state.centred });
    },
  };

  while (at < bytes.length) {
    const byte = next();
    if (byte === 0x0a) {
      const has = (bit: number) => (state.mode & bit) !== 0;
      const cellDots = (has(0x01) ? 9 : 12) * (has(0x20) ? 2 : 1);
      let rest = iconv.decode(Buffer.from(run), state.isChinese ? 'gb18030' : state.page);
      do {
        const text = rest.slice(0, headDots / cellDots);
        const style = { bold: has(0x08), doubleHeight: has(0x10), doubleWidth: has(0x20) };
        const line = { text, centred: state.centred, ...style };
        paper.lines.push(line);
        paper.strips.push(line);
        paper.text.push(text);
        rest = rest.slice(text.length);
      } while (rest);
      run = [];
    } else if (byte < 0x20 || byte === 0x7f) {
      const name = Buffer.from([byte, next()]).toString('hex');
      const command = commands[name];
      if (!command) throw new Error(`Unexpected printer command ${name} at byte ${at - 2}`);
      command();
    } else run.push(byte);
  }
  return paper;
}
