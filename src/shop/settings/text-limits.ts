/** The store's limits on free text. Text that is too long is refused, never cut. */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { Refusal } from '../../rules/refusal.ts';

/**
 * These apply when the setting is missing, is not a number, or is zero or less.
 */
const DEFAULT_MAX_ORDER_NOTES_LENGTH = 200;
const DEFAULT_MAX_ITEM_NOTES_LENGTH = 100;
const DEFAULT_MAX_CUSTOMER_ADDRESS_LENGTH = 300;
const DEFAULT_MAX_DELIVERY_ADDRESS_LENGTH = 300;
const DEFAULT_MAX_DELIVERY_NOTE_LENGTH = 200;

/**
 * The returned check reads the setting at each call, so a changed limit counts from the next text
 * on, without a restart.
 */
function lengthCheck(key: string, defaultLimit: number, label: string) {
  return (text: string | null | undefined): void => {
    if (!text) return;
    // A missing setting parses to NaN, and NaN > 0 is false, so the default is taken. A stored
    // '150' gives 150, while '0' and '-5' fall back as well.
    const stored = Number.parseInt(getSettingValue(key) ?? '', 10);
    const limit = stored > 0 ? stored : defaultLimit;
    // The limit itself is still allowed: with 200, a text of 200 characters passes and one of 201
    // is refused.
    if (text.length > limit) throw new Refusal(400, `${label} exceed maximum length of ${limit} characters`);
  };
}

export const validateOrderNotes = lengthCheck('max_order_notes_length', DEFAULT_MAX_ORDER_NOTES_LENGTH, 'Order notes');
export const validateItemNotes = lengthCheck('max_item_notes_length', DEFAULT_MAX_ITEM_NOTES_LENGTH, 'Item notes');
export const validateCustomerAddress = lengthCheck(
  'max_customer_address_length',
  DEFAULT_MAX_CUSTOMER_ADDRESS_LENGTH,
  'Customer address',
);
export const validateDeliveryAddress = lengthCheck(
  'max_delivery_address_length',
  DEFAULT_MAX_DELIVERY_ADDRESS_LENGTH,
  'Delivery address',
);
export const validateDeliveryNote = lengthCheck(
  'max_delivery_note_length',
  DEFAULT_MAX_DELIVERY_NOTE_LENGTH,
  'Delivery note',
);
