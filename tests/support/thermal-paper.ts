/** A thermal printer in software, written from the ESC/POS commands and sharing nothing with the register's encoder. */
import iconv from 'iconv-lite';

export interface PrintedLine {
  text: string;
  centred: boolean;
  bold: boolean;
  doubleWidth: boolean;
  doubleHeight: boolean;
}

export interface Paper {
  lines: PrintedLine[];
  text: string[];
  /** Each GS v 0 band as rows of dots. */
  images: number[][][];
  /** The payload of each QR code that was printed. */
  qrCodes: string[];
  cuts: number;
  drawerPulses: number;
}

const CODE_PAGES: Record<number, string> = { 0: 'cp437', 2: 'cp850', 16: 'windows1252', 19: 'cp858' };

/** Throws on any command or control byte that a register has no reason to send. */
export function printOnPaper(bytes: Uint8Array): Paper {
  const paper: Paper = { lines: [], text: [], images: [], qrCodes: [], cuts: 0, drawerPulses: 0 };
  let at = 0;
  let run: number[] = [];
  let storedSymbol = '';
  const state = { page: 'utf8', centred: false, mode: 0 };
  const next = () => bytes[at++] ?? Number.NaN;
  const word = () => next() + next() * 256;
  const bits = (byte: number) => [7, 6, 5, 4, 3, 2, 1, 0].map((bit) => (byte >> bit) & 1);

  const commands: Record<string, () => unknown> = {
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
      paper.images.push(Array.from({ length: height }, () => Array.from({ length: width }, next).flatMap(bits)));
    },
  };

  while (at < bytes.length) {
    const byte = next();
    if (byte === 0x0a) {
      const text = iconv.decode(Buffer.from(run), state.page);
      const has = (bit: number) => (state.mode & bit) !== 0;
      paper.lines.push({
        text,
        centred: state.centred,
        bold: has(0x08),
        doubleHeight: has(0x10),
        doubleWidth: has(0x20),
      });
      paper.text.push(text);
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
