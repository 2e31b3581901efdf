/** Voided lines by the time they were voided. No stored index finds them, so a temporary table lists them. */
import { KDS_VOIDED_ITEM_VISIBILITY_MS } from '../../db/kitchen-lines.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { ago } from '../../db/timestamps.ts';

const NOTE_NEW_LINE = "INSERT INTO voided_lines SELECT NEW.id, NEW.voided_at WHERE NEW.status = 'voided'";

export const VOIDED_LINES = {
  table: 'voided_lines',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS voided_lines (id INTEGER PRIMARY KEY, voided_at TEXT);
    CREATE INDEX IF NOT EXISTS temp.voided_lines_time ON voided_lines (voided_at);

    CREATE TEMP TRIGGER IF NOT EXISTS voided_lines_ai AFTER INSERT ON main.order_items
    BEGIN DELETE FROM voided_lines WHERE id = NEW.id; ${NOTE_NEW_LINE}; END;

    CREATE TEMP TRIGGER IF NOT EXISTS voided_lines_au AFTER UPDATE OF id, status, voided_at ON main.order_items
    BEGIN DELETE FROM voided_lines WHERE id IN (OLD.id, NEW.id); ${NOTE_NEW_LINE}; END;

    CREATE TEMP TRIGGER IF NOT EXISTS voided_lines_ad AFTER DELETE ON main.order_items
    BEGIN DELETE FROM voided_lines WHERE id = OLD.id; END;`,
  fill: "INSERT INTO voided_lines SELECT id, voided_at FROM order_items WHERE status = 'voided'",
};

const LINGERING = 'voided_at IS NULL OR (voided_at > @cutoff AND voided_at < @limit)';

/** The voided lines that the kitchen is still shown. */
export function listLingeringVoidedLineIds(): number[] {
  ensureTempIndex(VOIDED_LINES);
  return sqlValue<number>(`SELECT id FROM voided_lines WHERE ${LINGERING}`).all(visibleSpan());
}

/**
 * Changes whenever another voided line leaves the boards, which no event announces. Null while none has, and when that
 * cannot be read. The expired lines are counted as all lines minus the visible ones, which avoids testing each of them.
 */
export function getExpiredVoidMarker(): string | null {
  try {
    ensureTempIndex(VOIDED_LINES);
    const { expired, lastId } = one(
      sql<{ expired: number; lastId: number | null }>(
        `SELECT (SELECT COUNT(*) FROM voided_lines) - (SELECT COUNT(*) FROM voided_lines WHERE ${LINGERING}) AS expired,
                (SELECT id FROM voided_lines WHERE +voided_at <= @cutoff ORDER BY id DESC LIMIT 1) AS lastId`,
      ).get(visibleSpan()),
    );
    return expired > 0 ? `${expired}:${lastId}` : null;
  } catch {
    return null;
  }
}

/** It also ends ahead: once the clock has lost its date, every line that was ever voided lies there. */
function visibleSpan() {
  return { cutoff: ago(KDS_VOIDED_ITEM_VISIBILITY_MS), limit: ago(-KDS_VOIDED_ITEM_VISIBILITY_MS) };
}
