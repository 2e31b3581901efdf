/*
 * Reads pages of the inventory ledger. readInventoryMovementQuery turns request fields into
 * filters and paging, and listInventoryMovements pairs the filters with SQL conditions and hands
 * them to readLedgerPage. The values travel beside the conditions, which hold only placeholders.
 */
import type { InventoryMovementRow } from '../../db/rows/stock.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { InventoryServiceError } from './errors.ts';
import {
  type Filter,
  type LedgerPage,
  type Paging,
  readLedgerPage,
  readPaging,
  readQueryText,
} from './ledger-pages.ts';

const MOVEMENT_TYPES = ['sale', 'cancel_restore', 'adjustment'] as const;

/**
 * The names come from left joins as they are today, and are null when the movement has no such id
 * or the row it names is gone.
 */
export interface InventoryMovement extends InventoryMovementRow {
  product_name: string | null;
  addon_name: string | null;
  actor_name: string | null;
}

export interface InventoryMovementQuery extends Paging {
  readonly productId?: string;
  readonly addonId?: string;
  readonly movementType?: string;
  readonly referenceType?: string;
  readonly referenceId?: string;
}

const SELECT = `
  SELECT m.id, m.product_id, p.name AS product_name, m.variant_id, m.addon_id, a.name AS addon_name, m.quantity_delta,
    m.movement_type, m.reference_type, m.reference_id, m.reason, m.actor_user_id, u.name AS actor_name, m.stock_after,
    m.created_at, m.imported_by_user_id, m.import_batch_id, m.source_actor_user_id, m.source_reference_type,
    m.source_reference_id, m.source_reason, m.source_created_at
  FROM inventory_movements m
  LEFT JOIN products p ON p.id = m.product_id
  LEFT JOIN addons a ON a.id = m.addon_id
  LEFT JOIN users u ON u.id = m.actor_user_id`;

export function readInventoryMovementQuery(query: Fields): InventoryMovementQuery {
  const filters = {
    productId: readQueryText(query, 'product_id'),
    addonId: readQueryText(query, 'addon_id'),
    referenceType: readQueryText(query, 'reference_type'),
    referenceId: readQueryText(query, 'reference_id'),
    movementType: readQueryText(query, 'movement_type'),
  };
  // Only this filter has a fixed list of values, so a misspelt type gets a 400. A missing or empty
  // one passes.
  if (filters.movementType && !isOneOf(MOVEMENT_TYPES, filters.movementType)) {
    throw new InventoryServiceError(400, 'movement_type is invalid');
  }
  return { ...filters, ...readPaging(query) };
}

export function listInventoryMovements(query: InventoryMovementQuery): LedgerPage<InventoryMovement> {
  const filters: Filter[] = [
    ['m.product_id = ?', query.productId],
    ['m.addon_id = ?', query.addonId],
    ['m.movement_type = ?', query.movementType],
    referenceFilter(query),
  ];
  return readLedgerPage('inventory_movements', SELECT, filters, query);
}

/** An imported row is also found by the reference that it had in the database it came from. */
function referenceFilter({ referenceType: type, referenceId: id }: InventoryMovementQuery): Filter {
  // The type is given twice, once for each placeholder. With neither type nor id set this branch
  // is taken too, and its values are undefined like those of the other unset filters.
  if (id === undefined) return ['m.reference_type = ? OR m.source_reference_type = ?', type, type];
  if (type === undefined) return ['m.reference_id = ? OR m.source_reference_id = ?', id, id];
  // Type and id must match within one pair: a row whose own type is A, but which has id 7 only
  // from its source, is not found by A and 7.
  return [
    '(m.reference_type = ? AND m.reference_id = ?) OR (m.source_reference_type = ? AND m.source_reference_id = ?)',
    type,
    id,
    type,
    id,
  ];
}
