/*
 * Keeps choices about how the till, order and kitchen screens behave. Stored values are checked
 * again on each read, and an unknown one becomes a fixed default or null. The saves refuse bad
 * input before they write and answer with what is then stored. The layout and theme checks only
 * test a value and touch no storage.
 */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { type Fields, isOneOf, isRecord, ownValue } from '../../rules/fields.ts';
import { isPosCategorySort, isPosItemSort, type PosCategorySort, type PosItemSort } from '../../rules/pos-sort.ts';
import { refuse } from '../../rules/refusal.ts';
import { saveSettings } from './values.ts';

/** Rules that every register of the business follows. The screens apply them; here they are only kept. */
const POS_PREFERENCE_KEYS = {
  customer_mandatory: 'pos_customer_mandatory',
  enforce_phone_length: 'pos_enforce_phone_length',
  show_product_images: 'pos_show_product_images',
  whatsapp_share_enabled: 'pos_whatsapp_share_enabled',
};

export function isOrdersLayout(value: unknown): value is 'split' | 'cards' {
  return isOneOf(['split', 'cards'], value);
}

export type ThemeMode = 'light' | 'dark' | 'system';

/**
 * A new theme has to be added to this list as well as to the type above, or the guard will reject
 * it.
 */
export function isThemeMode(value: unknown): value is ThemeMode {
  return isOneOf(['light', 'dark', 'system'], value);
}

export function readPosSortSettings(): { category_sort: PosCategorySort; item_sort: PosItemSort } {
  const category = getSettingValue('pos_category_sort');
  const item = getSettingValue('pos_item_sort');
  // Each sort is judged separately, so an unknown value in one does not reset the other.
  return {
    category_sort: isPosCategorySort(category) ? category : 'saved',
    item_sort: isPosItemSort(item) ? item : 'saved',
  };
}

/** A preference that was never saved is null, which leaves each register to its own choice. */
export function readPosPreferences(): Record<string, boolean | null> {
  return Object.fromEntries(
    Object.entries(POS_PREFERENCE_KEYS).map(([field, key]) => {
      // Only the exact texts 'true' and 'false' count as saved; '1', for example, reads as null.
      const stored = getSettingValue(key);
      return [field, isOneOf(['true', 'false'], stored) ? stored === 'true' : null];
    }),
  );
}

/**
 * Null is refused like any other value that is not a boolean, so a preference once saved cannot be
 * made unset through this method.
 */
export function savePosPreferences(body: unknown): Record<string, boolean | null> {
  if (!isRecord(body)) refuse(400, 'Invalid POS preferences');
  // The whole body is translated and checked before the save, so one bad field stores nothing. The
  // field customer_mandatory, for example, is stored as pos_customer_mandatory.
  const entries = Object.entries(body).map(([field, value]) => {
    const key = ownValue(POS_PREFERENCE_KEYS, field) ?? refuse(400, `Unknown POS preference: ${field}`);
    if (typeof value !== 'boolean') refuse(400, `${field} must be a boolean`);
    return [key, value] as const;
  });
  if (entries.length === 0) refuse(400, 'No POS preferences supplied');
  saveSettings(Object.fromEntries(entries));
  return readPosPreferences();
}

export function getKdsSettings(): { kds_default_view: 'tabs' | 'kanban' } {
  return { kds_default_view: getSettingValue('kds_default_view') === 'kanban' ? 'kanban' : 'tabs' };
}

/**
 * A request without a view passes the check, unlike an empty set of POS preferences, which is
 * refused.
 */
export function saveKdsSettings({ kds_default_view }: Fields) {
  if (kds_default_view !== undefined && !isOneOf(['tabs', 'kanban'], kds_default_view)) {
    refuse(400, 'kds_default_view must be "tabs" or "kanban"');
  }
  saveSettings({ kds_default_view });
  return getKdsSettings();
}
