/*
 * Turns stored business settings and requested languages into the values that a bill layout reads.
 * Languages are first reduced to ones the label catalogue knows, then paired with a text direction
 * and a label lookup. The bill context adds the paper columns and money settings, where the
 * country comes first because both currency and locale are resolved from it.
 */
import { fieldsOf } from '../../rules/fields.ts';
import { localeOfCountry } from '../../rules/regional/countries.ts';
import { getCurrencySymbol } from '../../rules/regional/currency-symbols.ts';
import { resolveTenantCurrency } from '../../rules/regional/regional-snapshot.ts';
import type { LabelContext, PrintContext } from '../documents/values.ts';
import { isGeneratedPrintLanguage, type PrintLanguage, printLabel } from '../labels/catalogue.ts';
import { detectPrintLanguageDirection } from '../labels/direction.ts';
import { type StoredRecord, textOf } from './order-records.ts';

export function normalizePrintLanguage(language: unknown): PrintLanguage {
  return isGeneratedPrintLanguage(language) ? language : 'en';
}

/** The first language alone decides the direction. */
export function labelContext(language: unknown, additionalLanguage?: unknown): LabelContext {
  const primary = normalizePrintLanguage(language);
  // An unknown second language also becomes English. If it then equals the first, only one is
  // kept, so an unknown first language with 'en' as the second prints each label once.
  const secondary = additionalLanguage ? normalizePrintLanguage(additionalLanguage) : primary;
  return {
    languages: secondary === primary ? [primary] : [primary, secondary],
    baseDirection: detectPrintLanguageDirection(primary),
    resolveLabel: (conceptId, inLanguage) => printLabel(inLanguage, conceptId),
  };
}

/** The symbol follows the locale data, never a stored setting. Refuses a business whose country is unknown. */
export function buildBillPrintContext(run: {
  columns: number;
  language?: string;
  additionalLanguage?: string;
  business: StoredRecord;
}): PrintContext {
  const business = fieldsOf(run.business);
  // A country that is not a string counts as missing, and both lookups below receive undefined for
  // it.
  const country = typeof business.country === 'string' ? business.country : undefined;
  const currency = resolveTenantCurrency(business.currency, country);
  const locale = localeOfCountry(country);
  const timezone = textOf(business.timezone);
  // Decimals are trimmed only for a stored true, not for 1 or "true". An empty timezone is left
  // out entirely, so readers see it as absent.
  return {
    columns: run.columns,
    ...labelContext(run.language, run.additionalLanguage),
    locale,
    currency,
    currencySymbol: getCurrencySymbol(currency, locale),
    trimDecimals: business.trim_decimals === true,
    ...(timezone !== '' && { timezone }),
  };
}
