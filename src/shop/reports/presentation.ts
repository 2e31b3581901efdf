/** How the reports that people read, on a page or in a message, name the store and show its figures. */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import type { Major } from '../../rules/money.ts';
import { formatBusinessDate, formatMoney, formatNumberForTenant } from '../../rules/regional/formats.ts';
import { getRegionalSnapshot } from '../settings/regional.ts';

const EDITION_NAME = 'Pellic';

export interface Presentation {
  readonly businessName: string;
  money(amount: Major): string;
  number(value: number): string;
  date(businessDate: string): string;
}

export function storePresentation(unnamedStore = EDITION_NAME): Presentation {
  const { country, currency, locale, preferences } = getRegionalSnapshot();
  return {
    businessName: getSettingValue('business_name') || unnamedStore,
    money: (amount) => formatMoney(amount, currency, locale, preferences),
    number: (value) => formatNumberForTenant(value, country, preferences),
    date: (businessDate) => formatBusinessDate(businessDate, locale, preferences),
  };
}
