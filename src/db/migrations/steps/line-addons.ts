/*
 * Moves the add-ons of order lines from a JSON text column into order_item_addons, in two stages.
 * moveAddonsIntoRows creates the table and copies what it can; dropAddonTextColumn copies again
 * for lines that still have no rows, then removes the column if its checks pass. Both rely on
 * copyAddons, which skips lines that already have rows, so a repeated run adds no duplicates.
 */
import type { Database } from 'better-sqlite3';
import { parseJson, toNumber } from '../../../rules/fields.ts';
import { now } from '../../timestamps.ts';
import { dropColumn, hasColumn } from '../schema-edits.ts';
import { stepLog } from '../step-log.ts';
import { objectsOf, textOf } from '../stored-json.ts';

const ORDER_ITEM_ADDONS = `
  CREATE TABLE IF NOT EXISTS order_item_addons (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    order_item_id INTEGER NOT NULL REFERENCES order_items(id) ON DELETE CASCADE,
    addon_id TEXT REFERENCES addons(id) ON DELETE SET NULL,
    addon_name TEXT NOT NULL,
    price NUMERIC NOT NULL DEFAULT 0,
    quantity INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_order_item_addons_order_item_id ON order_item_addons (order_item_id);
  CREATE INDEX IF NOT EXISTS idx_order_item_addons_addon_id ON order_item_addons (addon_id);
`;

interface LineWithAddonText {
  id: number;
  addons: string;
  created_at: string | null;
}

export function moveAddonsIntoRows(db: Database): void {
  // Comes before the column check so that a database without the old column still gets the table.
  db.exec(ORDER_ITEM_ADDONS);
  if (!hasColumn(db, 'order_items', 'addons')) return;
  const { copied, unparseable } = copyAddons(db);
  stepLog.info(
    `[MIGRATION v25] backfilled addons for ${copied} order items (${unparseable.length} unparseable, skipped)`,
  );
}

/** The old column goes only when nothing would be lost with it; otherwise it stays for good, unread. */
export function dropAddonTextColumn(db: Database): void {
  if (!hasColumn(db, 'order_items', 'addons')) return;
  const { copied, unparseable } = copyAddons(db);
  stepLog.info(`[MIGRATION v30] backfilled ${copied} order_item(s) still missing a normalized addons snapshot`);
  if (unparseable.length > 0) {
    stepLog.warn(
      `[MIGRATION v30] ${unparseable.length} order_item row(s) have unparseable legacy addons JSON ` +
        `(ids: ${unparseable.join(', ')}) and could not be migrated. ` +
        "Leaving the addons column in place so this data isn't lost — please review these rows manually.",
    );
    return;
  }
  // Catches text that parsed but produced no rows, such as an object instead of a list, or a list
  // whose add-ons have no name. An empty list has nothing to copy and does not block the drop.
  const remaining = linesWithoutAddonRows(db).filter(({ addons }) => !isEmptyList(parseJson(addons))).length;
  if (remaining > 0) {
    stepLog.warn(
      `[MIGRATION v30] ${remaining} order_item row(s) still lack a normalized addons snapshot after backfill ` +
        '— skipping the column drop this run.',
    );
    return;
  }
  dropColumn(db, 'order_items', 'addons');
  stepLog.info(
    '[MIGRATION v30] Dropped order_items.addons — order_item_addons is now the only place selected addons live.',
  );
}

function isEmptyList(value: unknown): boolean {
  return Array.isArray(value) && value.length === 0;
}

/**
 * A NULL in addons is left out too, because NULL NOT IN (...) is not true in SQL.
 */
function linesWithoutAddonRows(db: Database): LineWithAddonText[] {
  return db
    .prepare<[], LineWithAddonText>(
      `SELECT id, addons, created_at FROM order_items
       WHERE addons NOT IN ('', 'null')
         AND NOT EXISTS (SELECT 1 FROM order_item_addons WHERE order_item_id = order_items.id)
       ORDER BY id`,
    )
    .all();
}

function copyAddons(db: Database): { copied: number; unparseable: number[] } {
  // The subquery turns the id of an add-on that no longer exists into NULL, which keeps the
  // foreign key satisfied while name and price are still stored.
  const insert = db.prepare(
    `INSERT INTO order_item_addons (order_item_id, addon_id, addon_name, price, quantity, created_at)
     VALUES (?, (SELECT id FROM addons WHERE id = ?), ?, ?, ?, ?)`,
  );
  let copied = 0;
  const unparseable: number[] = [];
  for (const line of linesWithoutAddonRows(db)) {
    const list = parseJson(line.addons);
    if (list === undefined) unparseable.push(line.id);
    if (!Array.isArray(list) || list.length === 0) continue;
    for (const addon of objectsOf(list)) {
      const name = textOf(addon.name);
      if (name === '') continue;
      // Whole numbers of at least 1: 2.7 becomes 2, while 0, a negative number or NaN becomes 1.
      const quantity = Math.max(1, Math.floor(toNumber(addon.quantity)) || 1);
      insert.run(line.id, textOf(addon.id) || null, name, textOf(addon.price) || 0, quantity, line.created_at || now());
    }
    copied++;
  }
  return { copied, unparseable };
}
