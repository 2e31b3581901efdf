import { settingOr } from '../../db/settings/settings-store.ts';
import { type Fields, isOneOf, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import { fixedText, parseDecimal, taxSum } from '../../rules/tax/decimals.ts';
import { TaxEngine } from '../../rules/tax/engine.ts';
import { TAX_BEHAVIORS } from '../../rules/tax/pack.ts';
import { applyPayableRounding } from '../../rules/tax/payable.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { activePackForCountry } from './active-pack.ts';
import { getBusinessType } from './tax-settings.ts';

/** Taxes one amount under the active pack, whether taxes are on or not, so that a configuration can be tried. */
export function tryCalculation(request: Fields) {
  const amount = parseDecimal(toText(request.amount));
  if (!amount?.isFinite() || amount.lt(0)) throw new Refusal(400, 'amount must be a non-negative decimal');
  const taxBehavior = request.tax_behavior || 'country_default';
  if (!isOneOf(TAX_BEHAVIORS, taxBehavior)) {
    throw new Refusal(400, `tax_behavior must be one of: ${TAX_BEHAVIORS.join(', ')}`);
  }
  const country = getStoredCountry();
  const { pack, version, definition } = activePackForCountry(country);
  const category =
    definition.categories.find(({ id }) => id === request.category_id) ??
    refuse(400, 'Unknown category for the active pack');

  const currency = settingOr('currency', '');
  const result = TaxEngine.calculate({
    pack: definition,
    currency,
    country,
    jurisdiction: definition.jurisdiction,
    businessType: getBusinessType(),
    storeStateCode: settingOr('state_code', ''),
    transactionDate: new Date().toISOString(),
    lines: [
      {
        lineId: 'settings-test-calculation',
        kind: 'product',
        quantity: '1',
        unitPrice: amount.toString(),
        productCategoryId: category.id,
        taxBehavior,
      },
    ],
  });
  const payable = applyPayableRounding(Number(result.totalBeforePayableRounding), definition, currency);
  const taxableBase = taxSum(result.lines.map((line) => line.taxableBase));
  return {
    pack_id: pack.id,
    pack_version_id: version.id,
    pack_version: version.version,
    calculation: {
      ...result,
      payableTotal: String(payable.total),
      payableRoundingAdjustment: String(payable.adjustment),
      taxableBase: fixedText(taxableBase, getCurrencyFractionDigits(currency)),
    },
  };
}
