import { randomUUID } from 'node:crypto';
import { withTxn } from '../../../db/connection.ts';
import type { AddonGroupRow, AddonRow } from '../../../db/rows/catalog.ts';
import { insertRow, JSON_LIST, sql, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { type Fields, isList, isNone, toText, whenSent } from '../../../rules/fields.ts';
import { indexBy, sumOf } from '../../../rules/lists.ts';
import { findAddon, requireAddonGroup } from '../lookups.ts';
import { withActiveAddons } from '../relations.ts';
import { serializeAddonGroup } from '../serialization.ts';
import { type AddonForm, readWholeAddon, saveAddon, validateAddonTaxes } from './addon-form.ts';
import { FieldReader } from './field-reader.ts';
import { countActiveAddons, validateSelectionBounds } from './selection-bounds.ts';

export const NEW_GROUP = { is_required: 0, min_selection: 0, max_selection: 1, sort_order: 0 } as const;

/** The groups in menu order, each with its active add-ons. */
export function loadAddonGroups(includeInactive = false) {
  const groups = sql<AddonGroupRow>('SELECT * FROM addon_groups WHERE is_active = 1 OR ? ORDER BY sort_order, name');
  return withActiveAddons(groups.all(Number(includeInactive)));
}

export function listAddonGroups(includeInactive: boolean) {
  return loadAddonGroups(includeInactive).map(serializeAddonGroup);
}

export function getAddonGroup(id: string) {
  return withAllAddons(id, 'sort_order, name');
}

export function createAddonGroup(body: Fields, actorUserId: string) {
  const { columns, addons = [] } = readGroup(body);
  const id = withTxn(() => {
    const groupId = insertAddonGroup(columns);
    for (const addon of addons) saveAddon(groupId, addon, actorUserId);
    return groupId;
  });
  return withAllAddons(id, 'rowid');
}

/** A sent list is the group's complete set of active add-ons. */
export function updateAddonGroup(id: string, body: Fields, actorUserId: string) {
  const { columns, addons } = readGroup(body, requireAddonGroup(id));
  withTxn(() => {
    updateRow<AddonGroupRow>('addon_groups', id, { ...columns, updated_at: now() });
    if (!addons) return;
    const listedIds = addons.map((addon) => saveAddon(id, addon, actorUserId));
    sql(
      `UPDATE addons SET is_active = 0, updated_at = ?
       WHERE addon_group_id = ? AND is_active = 1 AND id NOT IN ${JSON_LIST}`,
    ).run(now(), id, JSON.stringify(listedIds));
  });
  return withAllAddons(id, 'rowid');
}

/** Only deactivates. The add-ons and the links stay, so that reactivating the group brings everything back. */
export function deleteAddonGroup(id: string): void {
  requireAddonGroup(id);
  updateRow<AddonGroupRow>('addon_groups', id, { is_active: 0, updated_at: now() });
}

/** Gives the new id. */
export function insertAddonGroup(columns: Partial<AddonGroupRow>): string {
  const id = randomUUID();
  const timestamp = now();
  insertRow<AddonGroupRow>('addon_groups', { ...columns, id, created_at: timestamp, updated_at: timestamp });
  return id;
}

function withAllAddons(id: string, order: 'sort_order, name' | 'rowid') {
  const addons = sql<AddonRow>(`SELECT * FROM addons WHERE addon_group_id = ? ORDER BY ${order}`).all(id);
  return serializeAddonGroup({ ...requireAddonGroup(id), addons });
}

function readGroup(body: Fields, stored?: AddonGroupRow) {
  const reader = new FieldReader(body);
  const current = stored ?? NEW_GROUP;
  const columns = {
    name: stored && !reader.has('name') ? undefined : reader.name(),
    description: whenSent(body.description, (sent) => (isNone(sent) ? null : toText(sent))),
    min_selection: reader.count('min_selection', current.min_selection),
    max_selection: reader.count('max_selection', current.max_selection),
    sort_order: reader.count('sort_order', current.sort_order),
    is_required: reader.flagIfSent('is_required', false),
    allow_multiple_quantities: reader.flagIfSent('allow_multiple_quantities', false),
    is_active: reader.flagIfSent('is_active', true),
  };
  const addons = whenSent(body.addons, (sent) => readAddonList(reader, sent, stored?.id));
  reader.assertValid();
  validateSelectionBounds(columns, stored && !addons ? countActiveAddons(stored.id) : countActive(addons ?? []));
  validateAddonTaxes(addons ?? []);
  return { columns, addons };
}

function readAddonList(reader: FieldReader, sent: unknown, groupId: string | undefined): AddonForm[] {
  if (!isList(sent)) {
    reader.fail('addons', 'addons must be an array');
    return [];
  }
  return sent.map((value, position) => {
    const entry = reader.entry('addons', position, value);
    const stored = groupId !== undefined && entry.has('id') ? findOwnAddon(entry, groupId) : undefined;
    return readWholeAddon(entry, { position, stored });
  });
}

function findOwnAddon(entry: FieldReader, groupId: string): AddonRow | undefined {
  const { id } = entry.sent;
  const addon = typeof id === 'string' ? findAddon(id) : undefined;
  if (addon?.addon_group_id === groupId) return addon;
  entry.fail('id', 'addon id must belong to this group');
  return undefined;
}

/** An add-on that is listed twice is still one add-on, and ends up as its last entry says. */
function countActive(addons: readonly AddonForm[]): number {
  return sumOf(indexBy(addons, (form) => form.id ?? form).values(), ({ columns }) => columns.is_active ?? 0);
}
