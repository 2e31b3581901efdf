/** The form that the store's tax registration number must have. */

import { unlessUnreadable } from '../../rules/errors.ts';
import { getCountryByCode } from '../../rules/regional/countries.ts';
import { LOCAL_PUBLISHER, type RegistrationNumberFormat } from '../../rules/tax/pack.ts';
import { getActiveCountryPack } from './active-pack.ts';
import { areTaxesEnabled } from './tax-settings.ts';

/** Bounds the work of a badly written pattern. */
const MAX_TAX_ID_LENGTH = 24;

/** Whether taxes are on under a pack that was not made on this till. */
function isTaxModuleActiveForCountry(country: string): boolean {
  return unlessUnreadable(areTaxesEnabled) === true && getActiveCountryPack(country).publisher !== LOCAL_PUBLISHER;
}

export function resolveTaxIdFormat(country: string): RegistrationNumberFormat | null {
  if (!isTaxModuleActiveForCountry(country)) return null;
  return getActiveCountryPack(country).registrationNumberFormat ?? getCountryByCode(country)?.taxIdFormat ?? null;
}

/** Show the format's description with a refusal. */
export function validateTaxRegistrationNumber(
  country: string,
  value: string | null | undefined,
): { valid: boolean; format: RegistrationNumberFormat | null } {
  const format = resolveTaxIdFormat(country);
  if (!format || !value) return { valid: true, format };
  const number = value.trim();
  if (number.length > MAX_TAX_ID_LENGTH) return { valid: false, format };
  try {
    return { valid: new RegExp(format.pattern, 'i').test(number), format };
  } catch {
    return { valid: true, format: null };
  }
}
