import type { Database } from 'better-sqlite3';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { MAX_COUNTER_DIGITS } from '../../rules/orders/document-numbers.ts';
import { currentConnection, withTxn } from '../connection.ts';
import { getSettingValue, upsertSetting } from '../settings/settings-store.ts';
import { sql, sqlValue } from '../sql.ts';
import { now } from '../timestamps.ts';

interface SequenceRepair {
  repaired: boolean;
  orderSequencesUpdated: number;
  billSequencesUpdated: number;
}

const NOT_REPAIRED: SequenceRepair = { repaired: false, orderSequencesUpdated: 0, billSequencesUpdated: 0 };

/** Rebuilds the daily counters when that is due. Never throws; after a failure it is still due at the next open. */
export function repairSequences(force = false): SequenceRepair {
  try {
    if (!force && !isRebuildDue()) return NOT_REPAIRED;
    return withTxn(() => {
      const { orderChanges, billChanges } = executeSequenceRepair(currentConnection());
      upsertSetting('sequence_repair_completed_at', now());
      upsertSetting('sequence_repair_pending', '0');
      return { repaired: true, orderSequencesUpdated: orderChanges, billSequencesUpdated: billChanges };
    });
  } catch (error) {
    log.error('[DB] repairSequences failed:', errorMessage(error));
    return NOT_REPAIRED;
  }
}

function isRebuildDue(): boolean {
  if (getSettingValue('sequence_repair_pending') === '1' || !getSettingValue('sequence_repair_completed_at'))
    return true;
  const countersLost = sqlValue<0 | 1>(
    `SELECT NOT EXISTS (SELECT 1 FROM sequences) AND (EXISTS (SELECT 1 FROM orders) OR EXISTS (SELECT 1 FROM bills))`,
    currentConnection(),
  );
  return countersLost.get() === 1;
}

/**
 * Raises each day's counters to the highest number issued in the default format. Numbers in any other format are
 * ignored: the allocator skips a number that is taken. The caller records the repair in the settings.
 */
export function executeSequenceRepair(db: Database): { orderChanges: number; billChanges: number } {
  return {
    orderChanges: liftDailyCounters(db, 'orders', 'order_number', 'ORD'),
    billChanges: liftDailyCounters(db, 'bills', 'bill_number', 'INV'),
  };
}

/** A series is named after its table. In "ORD-20250301-0042" the day starts at character 5 and the counter at 14. */
function liftDailyCounters(db: Database, table: string, column: string, prefix: string): number {
  const tail = `substr(${column}, 14)`;
  return sql(
    `INSERT INTO sequences (name, date, current_value)
     SELECT ?, substr(${column}, 5, 8) AS day, MAX(CAST(${tail} AS INTEGER)) AS highest FROM ${table}
     WHERE ${column} GLOB ? AND ${tail} NOT GLOB '*[^0-9]*' AND length(${tail}) <= ?
     GROUP BY day HAVING highest > 0
     ON CONFLICT (name, date) DO UPDATE SET current_value = excluded.current_value
       WHERE excluded.current_value > current_value`,
    db,
  ).run(table, `${prefix}-${'[0-9]'.repeat(8)}-[0-9]*`, MAX_COUNTER_DIGITS).changes;
}
