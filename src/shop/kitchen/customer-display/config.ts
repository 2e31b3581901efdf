import { getSettingValue } from '../../../db/settings/settings-store.ts';
import { fieldsOf, isList, isOneOf, isSafeInteger, parseJson } from '../../../rules/fields.ts';
import type { BoardStatus } from '../../../rules/orders/item-statuses.ts';
import { refuse } from '../../../rules/refusal.ts';
import { CUSTOMER_DISPLAY_STATUSES } from '../../orders/board.ts';
import { saveSettings } from '../../settings/values.ts';

const CUSTOMER_DISPLAY_KEY = 'customer_display';
const MIN_REFRESH_SECONDS = 2;
const MAX_REFRESH_SECONDS = 60;

/** Only `statuses` means anything to the register; the rest is passed on to the board. */
interface CustomerDisplayConfig {
  readonly statuses: readonly BoardStatus[];
  readonly refresh_seconds: number;
  readonly show_updated: boolean;
}

const CUSTOMER_DISPLAY_DEFAULTS: CustomerDisplayConfig = {
  statuses: CUSTOMER_DISPLAY_STATUSES,
  refresh_seconds: 3,
  show_updated: true,
};

export function readStoredCustomerDisplayConfig(): CustomerDisplayConfig {
  return parseCustomerDisplayConfig(parseJson(getSettingValue(CUSTOMER_DISPLAY_KEY))) ?? CUSTOMER_DISPLAY_DEFAULTS;
}

/** Replaces the whole record. */
export function saveCustomerDisplayConfig(value: unknown): CustomerDisplayConfig {
  const config = parseCustomerDisplayConfig(value) ?? refuse(400, 'Invalid customer display settings');
  saveSettings({ [CUSTOMER_DISPLAY_KEY]: JSON.stringify(config) });
  return config;
}

function parseCustomerDisplayConfig(value: unknown): CustomerDisplayConfig | null {
  const { statuses, refresh_seconds, show_updated } = fieldsOf(value);
  if (!isList(statuses) || statuses.length === 0) return null;
  if (!statuses.every((status) => isOneOf(CUSTOMER_DISPLAY_STATUSES, status))) return null;
  if (!isSafeInteger(refresh_seconds) || typeof show_updated !== 'boolean') return null;
  if (refresh_seconds < MIN_REFRESH_SECONDS || refresh_seconds > MAX_REFRESH_SECONDS) return null;
  const ordered = CUSTOMER_DISPLAY_STATUSES.filter((status) => statuses.includes(status));
  return { statuses: ordered, refresh_seconds, show_updated };
}
