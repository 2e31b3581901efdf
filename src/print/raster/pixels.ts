/** Pixel arrays hold one value a dot, row by row. Packed rows hold eight dots a byte, the leftmost in the top bit. */

export function pack1BitPixels(pixels: ArrayLike<number>, width: number, height: number): Uint8Array {
  const bytesPerRow = Math.ceil(width / 8);
  const packed = new Uint8Array(bytesPerRow * height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = y * bytesPerRow + (x >> 3);
      if (pixels[y * width + x]) packed[at] = (packed[at] ?? 0) | (0x80 >> (x & 7));
    }
  }
  return packed;
}

export function unpack1BitPixels(packed: ArrayLike<number>, width: number, height: number): Uint8Array {
  const bytesPerRow = Math.ceil(width / 8);
  return new Uint8Array(width * height).map((_, at) => {
    const x = at % width;
    return ((packed[Math.floor(at / width) * bytesPerRow + (x >> 3)] ?? 0) >> (7 - (x & 7))) & 1;
  });
}

/** Puts an image on wider paper, in the middle unless its left margin is given. */
export function placePixels(
  source: Uint8Array,
  width: number,
  height: number,
  paperDots: number,
  margin = Math.floor((paperDots - width) / 2),
): Uint8Array {
  const placed = new Uint8Array(paperDots * height);
  for (let y = 0; y < height; y++) placed.set(source.subarray(y * width, (y + 1) * width), y * paperDots + margin);
  return placed;
}

/** Leaves out dots evenly until the image is as wide as the paper. Both of its edges are kept. */
export function shrinkPixels(source: Uint8Array, width: number, height: number, paperDots: number): Uint8Array {
  const scale = (width - 1) / (paperDots - 1);
  return new Uint8Array(paperDots * Math.ceil(height / scale)).map((_, at) => {
    const [x, y] = [at % paperDots, Math.floor(at / paperDots)];
    return source[Math.round(y * scale) * width + Math.round(x * scale)] ?? 0;
  });
}

/**
 * Floyd–Steinberg, from grey values (0 is black, 255 white) to dots (1 is black).
 * Exported for tests; the register does not call it.
 */
export function ditherGrayscalePixels(grayscale: ArrayLike<number>, width: number, height: number): Uint8Array {
  const working = Float32Array.from(grayscale);
  const dots = new Uint8Array(width * height);
  const spread = (x: number, y: number, share: number) => {
    if (x >= 0 && x < width && y < height) working[y * width + x] = (working[y * width + x] ?? 0) + share;
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const value = working[y * width + x] ?? 255;
      const black = value < 128;
      const error = black ? value : value - 255;
      dots[y * width + x] = Number(black);
      spread(x + 1, y, (error * 7) / 16);
      spread(x - 1, y + 1, (error * 3) / 16);
      spread(x, y + 1, (error * 5) / 16);
      spread(x + 1, y + 1, error / 16);
    }
  }
  return dots;
}
