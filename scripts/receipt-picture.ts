/** A network printer for one job, whose paper is a PNG file: `receipt-picture.ts <file> [port]`. It draws text only. */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { createCanvas } from '@napi-rs/canvas';
import { type PrintedLine, printOnPaper } from '../tests/support/thermal-paper.ts';

const CELL = { width: 12, height: 26 };
const MARGIN = 28;
const FONT = '20px "DejaVu Sans Mono", Menlo, Consolas, monospace';

const widthOf = (line: PrintedLine) => line.text.length * CELL.width * (line.doubleWidth ? 2 : 1);
const heightOf = (line: PrintedLine) => CELL.height * (line.doubleHeight ? 2 : 1);

function draw(lines: PrintedLine[]): Buffer {
  const width = Math.max(...lines.map(widthOf));
  const height = lines.reduce((sum, line) => sum + heightOf(line), 0);
  const canvas = createCanvas(width + 2 * MARGIN, height + 2 * MARGIN);
  const pen = canvas.getContext('2d');
  pen.fillStyle = '#f7f4ec';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = '#222';
  pen.textBaseline = 'top';

  let top = MARGIN;
  for (const line of lines) {
    const left = MARGIN + (line.centred ? (width - widthOf(line)) / 2 : 0);
    pen.setTransform(line.doubleWidth ? 2 : 1, 0, 0, line.doubleHeight ? 2 : 1, left, top);
    pen.font = line.bold ? `bold ${FONT}` : FONT;
    for (const [column, character] of [...line.text].entries()) pen.fillText(character, column * CELL.width, 0);
    top += heightOf(line);
  }
  return canvas.toBuffer('image/png');
}

const [file = 'receipt.png', port = '9100'] = process.argv.slice(2);
const printer = createServer().listen(Number(port), '127.0.0.1');
await once(printer, 'listening');
console.log(`Waiting for a print job on 127.0.0.1:${port}`);
const [socket] = await once(printer, 'connection');
printer.close();
writeFileSync(file, draw(printOnPaper(await buffer(socket)).lines));
console.log(`Wrote ${file}`);
