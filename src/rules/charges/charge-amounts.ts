import { toMinor } from '../money.ts';
import { Refusal } from '../refusal.ts';

export class ChargeValidationError extends Refusal {
  override readonly name = 'ChargeValidationError';

  constructor(message: string) {
    super(400, message);
  }
}

function normalizeCurrencyDecimals(digits: unknown): number {
  return typeof digits === 'number' && Number.isInteger(digits) && digits >= 0 && digits <= 4 ? digits : 2;
}

/** Minor units in one major unit of a currency with this many decimals. */
export function chargeFactor(currencyDecimals: number | undefined): number {
  return 10 ** normalizeCurrencyDecimals(currencyDecimals);
}

function requireExact(minorUnits: number): number {
  if (!Number.isSafeInteger(minorUnits)) {
    throw new ChargeValidationError('Charge amount exceeds the supported currency precision');
  }
  return minorUnits;
}

/** A major amount in minor units, refusing one that a double cannot count exactly. */
export function toMinorUnits(amount: number, factor: number): number {
  if (!Number.isFinite(amount)) throw new ChargeValidationError('Charge amount must be a finite number');
  return requireExact(toMinor(amount, factor));
}

export function sumMinorUnits(amounts: readonly number[]): number {
  return amounts.reduce((sum, amount) => {
    if (!Number.isSafeInteger(sum + amount)) {
      throw new ChargeValidationError('Combined charge amounts exceed the supported currency precision');
    }
    return sum + amount;
  }, 0);
}

/**
 * A percentage (0 to 100) of a basis in minor units, rounded half up. It is worked in integers from the percentage's
 * decimal text, so that 1.15 % means exactly that and not the nearest double.
 */
export function percentageMinorUnits(basis: number, percentage: number): number {
  const [mantissa = '0', exponent = '0'] = String(percentage).split('e');
  const [whole = '0', fraction = ''] = mantissa.split('.');
  const divisor = 100n * 10n ** BigInt(fraction.length - Number(exponent));
  return requireExact(Number((BigInt(basis) * BigInt(whole + fraction) + divisor / 2n) / divisor));
}
