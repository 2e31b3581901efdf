import { LOG_TAIL_MAX_BYTES } from '../../links/support/tickets/submission.ts';
import { DAY_MS } from '../../rules/durations.ts';

const LOG_TAIL_MAX_AGE_MS = 7 * DAY_MS;

/** The logger stamps its lines with the local time. */
const TIME_STAMP = /^\[(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2})/;

/** The recent end of a log, small enough to attach to a support ticket. A log without a recent line is kept whole. */
export function logTail(content: string, now: number): { text: string; truncated: boolean } {
  const lines = content.split('\n');
  const firstRecent = lines.findIndex((line) => timeOf(line) >= now - LOG_TAIL_MAX_AGE_MS);
  const bytes = Buffer.from(lines.slice(Math.max(firstRecent, 0)).join('\n'));
  return {
    text: bytes.subarray(-LOG_TAIL_MAX_BYTES).toString(),
    truncated: firstRecent > 0 || bytes.length > LOG_TAIL_MAX_BYTES,
  };
}

function timeOf(line: string): number {
  const stamp = TIME_STAMP.exec(line);
  return stamp ? Date.parse(`${stamp[1]}T${stamp[2]}`) : Number.NaN;
}
