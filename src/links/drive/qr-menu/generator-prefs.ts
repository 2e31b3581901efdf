import { type Fields, fieldsOf, isOneOf, parseJson } from '../../../rules/fields.ts';
import { fail } from '../errors.ts';
import { store, stored } from '../settings.ts';

/** The choices of the screens' menu generator. The register only keeps them. */

const TEMPLATES = ['mobile-cafe', 'classic-bistro', 'standard'] as const;
const PAGE_SIZES = ['A4', 'Letter'] as const;
const FLAG_DEFAULTS = {
  includeDescriptions: true,
  includeModifiers: true,
  includePhotos: false,
  includeOutOfStock: false,
  includeInactive: false,
  includeHidden: false,
};

export function qrMenuGeneratorPrefs(): Fields {
  const prefs = fieldsOf(parseJson(stored('google_drive_menu_generator_prefs')));
  const flags = Object.entries(FLAG_DEFAULTS).map(([flag, fallback]) => [
    flag,
    typeof prefs[flag] === 'boolean' ? prefs[flag] : fallback,
  ]);
  return {
    template: isOneOf(TEMPLATES, prefs.template) ? prefs.template : 'mobile-cafe',
    pageSize: prefs.pageSize === 'Letter' ? 'Letter' : 'A4',
    ...Object.fromEntries(flags),
  };
}

export function normalizeQrMenuGeneratorPrefs(value: unknown): Fields {
  const prefs = fieldsOf(value);
  const hasEveryFlag = Object.keys(FLAG_DEFAULTS).every((flag) => typeof prefs[flag] === 'boolean');
  const isValid = isOneOf(TEMPLATES, prefs.template) && isOneOf(PAGE_SIZES, prefs.pageSize) && hasEveryFlag;
  return isValid ? prefs : fail('preferences_invalid');
}

export function saveQrMenuGeneratorPrefs(value: unknown): void {
  store({ google_drive_menu_generator_prefs: normalizeQrMenuGeneratorPrefs(value) });
}
