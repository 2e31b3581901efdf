/** Single add-ons. These writes need an active group; the group's own update does not. */
import { withTxn } from '../../../db/connection.ts';
import type { AddonGroupRow, AddonRow } from '../../../db/rows/catalog.ts';
import { updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { Fields } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';
import { findAddon, findAddonGroup, requireAddonGroup } from '../lookups.ts';
import { serializeAddon } from '../serialization.ts';
import { readAddonChanges, readWholeAddon, saveAddon, validateAddonTaxes } from './addon-form.ts';
import { FieldReader, rejectInput } from './field-reader.ts';
import { assertRemovable, countActiveAddons, validateSelectionBounds } from './selection-bounds.ts';

export function createAddon(groupId: string, body: Fields, actorUserId: string) {
  const reader = new FieldReader(body);
  const form = readWholeAddon(reader);
  reader.assertValid();
  validateAddonTaxes([form]);
  const group = requireActive(requireAddonGroup(groupId), 'Cannot add add-ons to an inactive group');
  if (form.columns.is_active === 1) validateSelectionBounds(group, countActiveAddons(groupId) + 1);

  const id = withTxn(() => saveAddon(groupId, form, actorUserId));
  return serializeAddon(requireAddon(groupId, id));
}

export function updateAddon(groupId: string, addonId: string, body: Fields, actorUserId: string) {
  const reader = new FieldReader(body);
  const form = readAddonChanges(addonId, reader);
  reader.assertValid();
  validateAddonTaxes([form]);
  const addon = requireAddon(groupId, addonId);
  const group = requireActive(findAddonGroup(groupId), 'Cannot update add-ons for an inactive group');
  if (form.columns.is_active === 0) assertRemovable(addon, group);

  withTxn(() => saveAddon(groupId, form, actorUserId));
  return serializeAddon(requireAddon(groupId, addonId));
}

/** Only deactivates: order lines and stock movements point to the row. */
export function deleteAddon(groupId: string, addonId: string): void {
  const group = requireActive(findAddonGroup(groupId), 'Cannot delete add-ons from an inactive group');
  assertRemovable(requireAddon(groupId, addonId), group);
  updateRow<AddonRow>('addons', addonId, { is_active: 0, updated_at: now() });
}

function requireAddon(groupId: string, addonId: string): AddonRow {
  const addon = findAddon(addonId);
  return addon?.addon_group_id === groupId ? addon : refuse(404, 'Addon not found');
}

function requireActive(group: AddonGroupRow | undefined, otherwise: string): AddonGroupRow {
  return group?.is_active === 1 ? group : rejectInput(otherwise);
}
