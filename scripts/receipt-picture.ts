/**
 * A network printer for one job, whose paper is a PNG file: `receipt-picture.ts <file> [port] [dots]`. With `dots`, its print
 * head is that wide.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas';
import { type PrintedImage, type PrintedLine, printOnPaper } from '../tests/support/thermal-paper.ts';

/**
 * In dots, for a character of normal size.
 */
const CELL = { width: 12, height: 26 };
const MARGIN = 28;
const FONT = '20px "DejaVu Sans Mono", Menlo, Consolas, monospace';

type Strip = PrintedLine | PrintedImage;

function sizeOf(strip: Strip): [width: number, height: number] {
  if ('rows' in strip) return [strip.rows[0]?.length ?? 0, strip.rows.length];
  const { text, doubleWidth, doubleHeight } = strip;
  // Ten characters of double width take 10 × 12 × 2 = 240 dots.
  return [text.length * CELL.width * (doubleWidth ? 2 : 1), CELL.height * (doubleHeight ? 2 : 1)];
}

function drawStrip(pen: SKRSContext2D, strip: Strip): void {
  if ('rows' in strip) {
    for (const [y, row] of strip.rows.entries()) {
      for (const [x, dot] of row.entries()) if (dot) pen.fillRect(x, y, 1, 1);
    }
    return;
  }
  // Multiplies the transform that `draw` has set, so the strip's origin stays put and only its
  // glyphs grow.
  pen.scale(strip.doubleWidth ? 2 : 1, strip.doubleHeight ? 2 : 1);
  pen.font = strip.bold ? `bold ${FONT}` : FONT;
  // Each character is placed on its own cell, so columns line up whichever of the fonts is found
  // and whatever its advance.
  for (const [column, character] of [...strip.text].entries()) pen.fillText(character, column * CELL.width, 0);
}

function draw(strips: Strip[], headDots: number): Buffer {
  const sizes = strips.map(sizeOf);
  // Without `dots` the width is Infinity, which no canvas can have, so the widest strip decides.
  const width = Number.isFinite(headDots) ? headDots : Math.max(...sizes.map(([stripWidth]) => stripWidth));
  const height = sizes.reduce((sum, [, stripHeight]) => sum + stripHeight, 0);
  const canvas = createCanvas(width + 2 * MARGIN, height + 2 * MARGIN);
  const pen = canvas.getContext('2d');
  pen.fillStyle = '#f7f4ec';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = '#222';
  pen.textBaseline = 'top';

  let top = MARGIN;
  for (const strip of strips) {
    const [stripWidth, stripHeight] = sizeOf(strip);
    // Replaces the whole transform, which also undoes the scale of the strip before. On a head of
    // 576 dots, a centred strip of 240 starts at 28 + 168 = 196.
    pen.setTransform(1, 0, 0, 1, MARGIN + (strip.centred ? (width - stripWidth) / 2 : 0), top);
    drawStrip(pen, strip);
    top += stripHeight;
  }
  return canvas.toBuffer('image/png');
}

const [file = 'receipt.png', port = '9100', dots = 'Infinity'] = process.argv.slice(2);
const printer = createServer().listen(Number(port), '127.0.0.1');
await once(printer, 'listening');
console.log(`Waiting for a print job on 127.0.0.1:${port}`);
const [socket] = await once(printer, 'connection');
// Takes no further connections, but leaves the accepted one open, so the job can still arrive and
// the process can end after it.
printer.close();
const headDots = Number(dots);
// `buffer` resolves once the sender ends its side of the connection, so the picture is drawn from
// the whole job.
writeFileSync(file, draw(printOnPaper(await buffer(socket), { headDots }).strips, headDots));
console.log(`Wrote ${file}`);
