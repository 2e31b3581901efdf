import { isOneOf } from '../fields.ts';

export const PRODUCT_ANALYTICS_LEVEL_SETTING = 'product_analytics_level';

/** Usage is shared under the store's account, under an opaque device reference, or not at all. */
const PRODUCT_ANALYTICS_LEVELS = ['full', 'anonymous', 'off'] as const;

export type SharingLevel = (typeof PRODUCT_ANALYTICS_LEVELS)[number];

export function parseProductAnalyticsLevel(value: unknown): SharingLevel | null {
  return isOneOf(PRODUCT_ANALYTICS_LEVELS, value) ? value : null;
}
