/** The ESC/POS commands that the register sends. */
export const ESC = 0x1b;
export const FS = 0x1c;
export const GS = 0x1d;
export const LINE_FEED = 0x0a;

export type CutMode = 'partial' | 'full';

export const INITIALISE = [ESC, 0x40];
export const LEAVE_CHINESE = [FS, 0x2e];
export const emphasize = (on: boolean) => [ESC, 0x45, Number(on)];
export const printMode = (bits: number) => [ESC, 0x21, bits];
export const justify = (centred: boolean) => [ESC, 0x61, Number(centred)];
export const selectCodePage = (id: number) => [ESC, 0x74, id];
export const feed = (lines = 5) => [ESC, 0x64, lines];
export const cut = (mode: CutMode | undefined) => (mode === 'partial' ? [GS, 0x56, 0x42, 0x00] : [GS, 0x56, 0x00]);

export const STYLE_RESET = [...emphasize(false), ...printMode(0), ...justify(false)];

/** Drawer connector pin 2: on for 50 ms, off for 500 ms. */
export const DRAWER_PULSE = [ESC, 0x70, 0x00, 0x19, 0xfa];

export function concatBytes(parts: readonly ArrayLike<number>[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.length;
  }
  return bytes;
}
