/*
 * Makes random ids: `cnt` with 8 bytes gives `cnt_` and 16 hex digits.
 */
import { randomBytes } from 'node:crypto';

export function prefixedId(prefix: 'sup' | 'spl' | 'rcp' | 'rci' | 'cnt', bytes = 12): string {
  return `${prefix}_${randomBytes(bytes).toString('hex')}`;
}
