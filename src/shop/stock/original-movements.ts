/**
 * An import writes each movement again, with the import's own reference, time and user, and keeps the original values
 * in the `source_` columns. Queries about a pool's history must read the original values.
 */

/**
 * Replaces `inventory_movements` in a query. The indexes serve only `written_at` and `written_as`, the stored time
 * and reference type, so narrow the rows with one of the conditions below.
 */
export const ORIGINAL_MOVEMENTS = `(
  SELECT id, product_id, variant_id, movement_type, quantity_delta, stock_after,
    COALESCE(source_reference_type, reference_type) AS reference_type,
    COALESCE(source_reference_id, reference_id) AS reference_id,
    COALESCE(source_actor_user_id, actor_user_id) AS actor_user_id,
    COALESCE(source_created_at, created_at) AS created_at,
    IIF(import_batch_id IS NULL, reason, source_reason) AS reason,
    created_at AS written_at, reference_type AS written_as
  FROM inventory_movements)`;

/** Whether the movement `m` was made at or after `@start`. No movement is imported before it was made. */
export const MADE_SINCE_START = 'm.written_at >= @start AND m.created_at >= @start';

/** Whether the movement `m` was made by a shelf count. */
export const MADE_BY_COUNT = "m.written_as IN ('stock_count', 'import') AND m.reference_type = 'stock_count'";
