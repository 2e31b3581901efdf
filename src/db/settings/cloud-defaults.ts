import { randomBytes } from 'node:crypto';
import { sha256Hex } from '../../platform/digest.ts';

/** Made on the machine and never shipped: 43 characters of base64url. */
export function newDeviceSecret(): string {
  return randomBytes(32).toString('base64url');
}

/** The installation's public name, which does not give its secret away. */
export function posHashOf(deviceSecret: string): string {
  return `pos_${sha256Hex(deviceSecret).slice(0, 40)}`;
}
