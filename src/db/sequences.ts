import { currentConnection } from './connection.ts';
import { one, sqlValue } from './sql.ts';

/** The next value of a series in one bucket, from 1. A caller's rollback gives the value back. */
export function getNextSequence(series: string, bucket: string): number {
  const draw = sqlValue<number>(
    `INSERT INTO sequences (name, date, current_value) VALUES (?, ?, 1)
     ON CONFLICT (name, date) DO UPDATE SET current_value = current_value + 1
     RETURNING current_value`,
    currentConnection(),
  );
  try {
    // Use `all`, not `get`: stopping at the first row would hide a failure of the commit.
    return one(draw.all(series, bucket)[0]);
  } catch (cause) {
    throw new Error(`Failed to generate sequence for ${series}`, { cause });
  }
}

/** Z reports are numbered through the whole life of the shop. */
export function nextZNumber(): number {
  return getNextSequence('z_report', 'ALL');
}
