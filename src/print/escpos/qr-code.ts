import { concatBytes, GS, justify } from './commands.ts';

const QR_SYMBOL = 0x31;

const MODEL_2 = [0x41, 0x32, 0x00];
const SIX_DOT_MODULES = [0x43, 0x06];
const ERROR_CORRECTION_M = [0x45, 0x31];
const STORE_DATA = [0x50, 0x30];
const PRINT_STORED = [0x51, 0x30];

/** The commands that make the printer itself draw the payload as a centred QR code. */
export function buildEscPosQrCode(payload: string): Uint8Array {
  const data = [...STORE_DATA, ...new TextEncoder().encode(payload)];
  const steps = [MODEL_2, SIX_DOT_MODULES, ERROR_CORRECTION_M, data, PRINT_STORED];
  return concatBytes([justify(true), ...steps.map(symbolCommand), justify(false)]);
}

/** GS ( k, whose length counts the symbol type too. */
function symbolCommand(step: readonly number[]): number[] {
  const length = step.length + 1;
  return [GS, 0x28, 0x6b, length & 0xff, (length >> 8) & 0xff, QR_SYMBOL, ...step];
}
