/** Reads one add-on, from its own request or from the list of its group, and stores it. */

import { randomUUID } from 'node:crypto';
import type { AddonRow } from '../../../db/rows/catalog.ts';
import { insertRow, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { type Fields, trimmedText, whenSent } from '../../../rules/fields.ts';
import {
  DEFAULT_TAX_BEHAVIOR,
  normalizeNullableString,
  readTaxBehavior,
  validateTaxCategoryId,
} from '../field-rules.ts';
import { findAddon } from '../lookups.ts';
import { isShownDeficit, setAddonStock } from '../stock-levels.ts';
import { type FieldReader, rejectInput } from './field-reader.ts';

export interface AddonForm {
  /** The add-on to rewrite; none for a new one. */
  readonly id?: string;
  readonly sent: Fields;
  readonly columns: Partial<AddonRow>;
  /** Undefined leaves the pool as it is. */
  readonly stockLevel: number | undefined;
}

/** A whole row: what is left out is reset, except the stock settings of a stored add-on. */
export function readWholeAddon(
  reader: FieldReader,
  { position, stored }: { position?: number; stored?: AddonRow } = {},
): AddonForm {
  const { sent } = reader;
  const listed = position !== undefined;
  const columns = {
    name: reader.name(),
    price: reader.amount('price', listed ? 0 : undefined),
    sort_order: position ?? reader.count('sort_order', 0),
    is_active: reader.flag('is_active', true),
    tax_category_id: normalizeNullableString(sent.tax_category_id),
    tax_behavior: trimmedText(sent.tax_behavior) || DEFAULT_TAX_BEHAVIOR,
    inherit_parent_tax_category: sent.inherit_parent_tax_category === false ? 0 : 1,
    track_inventory: reader.flagIfSent('track_inventory', false),
  };
  const stockLevel = readStockLevel(reader, stored, stored?.stock_quantity ?? 0);
  const low_stock_threshold = reader.amount('low_stock_threshold', stored?.low_stock_threshold ?? 0);
  return { id: stored?.id, sent, stockLevel, columns: { ...columns, low_stock_threshold } };
}

/** Only what was sent. */
export function readAddonChanges(id: string, reader: FieldReader): AddonForm {
  const { sent } = reader;
  const columns = {
    name: whenSent(sent.name, () => reader.name()),
    price: whenSent(sent.price, () => reader.amount('price')),
    sort_order: whenSent(sent.sort_order, () => reader.count('sort_order', 0)),
    is_active: reader.flagIfSent('is_active', true),
    tax_category_id: whenSent(sent.tax_category_id, normalizeNullableString),
    tax_behavior: trimmedText(sent.tax_behavior) || undefined,
    inherit_parent_tax_category: whenSent(sent.inherit_parent_tax_category, (inherits) => (inherits ? 1 : 0)),
    track_inventory: reader.flagIfSent('track_inventory', false),
  };
  const stockLevel = readStockLevel(reader, findAddon(id), 0);
  const low_stock_threshold = reader.hasValue('low_stock_threshold') ? reader.amount('low_stock_threshold') : undefined;
  return { id, sent, stockLevel, columns: { ...columns, low_stock_threshold } };
}

function readStockLevel(reader: FieldReader, stored: AddonRow | undefined, whenEmpty: number): number | undefined {
  if (!reader.hasValue('stock_quantity')) return undefined;
  return isShownDeficit(reader.sent.stock_quantity, stored) ? undefined : reader.amount('stock_quantity', whenEmpty);
}

export function validateAddonTaxes(forms: readonly AddonForm[]): void {
  for (const { sent } of forms) readTaxBehavior(sent.tax_behavior, rejectInput);
  for (const { sent } of forms) validateTaxCategoryId(sent.tax_category_id, rejectInput);
}

/** Writes the add-on and books its stock, inside the caller's transaction. Gives its id. */
export function saveAddon(groupId: string, form: AddonForm, actorUserId: string): string {
  const id = form.id ?? insertAddon(groupId, form.columns);
  if (form.id) updateRow<AddonRow>('addons', id, { ...form.columns, updated_at: now() });
  if (form.stockLevel !== undefined) {
    const cause = form.id
      ? ({ referenceType: 'manual_adjustment', reason: 'Manual add-on stock update' } as const)
      : ({ referenceType: 'opening_balance', reason: 'Opening add-on stock' } as const);
    setAddonStock(id, form.stockLevel, { ...cause, actorUserId });
  }
  return id;
}

/** The pool starts empty, because the ledger must account for every unit in it. Gives the new id. */
export function insertAddon(groupId: string, columns: Partial<AddonRow>): string {
  const id = randomUUID();
  const timestamp = now();
  insertRow<AddonRow>('addons', {
    ...columns,
    id,
    addon_group_id: groupId,
    stock_quantity: 0,
    created_at: timestamp,
    updated_at: timestamp,
  });
  return id;
}
