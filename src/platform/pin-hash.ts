import bcrypt from 'bcrypt';
import { toText } from '../rules/fields.ts';

/** Blocks the event loop for the length of a bcrypt comparison: only for use inside a transaction or synchronous check. */
export function verifyPin(storedHash: string | null | undefined, inputPin: unknown): boolean {
  if (!storedHash || !inputPin) return false;
  return bcrypt.compareSync(toText(inputPin), storedHash);
}

export async function verifyPinAsync(storedHash: string | null | undefined, inputPin: unknown): Promise<boolean> {
  if (!storedHash || !inputPin) return false;
  return bcrypt.compare(toText(inputPin), storedHash);
}
