/** Shelf counts at the change of shift that differed from the books. */
import { sql, sqlValue } from '../../../db/sql.ts';
import { parseJson } from '../../../rules/fields.ts';
import { parseHandover } from '../../drawer/handover-record.ts';
import type { Issue } from './issues.ts';
import type { StaffView } from './view.ts';

interface CountLine {
  name: string;
  expected: number;
  counted: number;
}

/** Its person is the one who handed the shelf over. */
export interface HandoverIssue extends Issue {
  /** The shift that took over. */
  session_id: number;
  taker_id: string;
  taker_name: string;
  short: CountLine[];
  extra: CountLine[];
}

export interface Handovers {
  readonly issues: Issue[];
  /** By the id of the shift that took over, and of the one that handed over. */
  readonly taken: Map<number, HandoverIssue>;
  readonly given: Map<number, HandoverIssue>;
}

export function readHandovers(view: StaffView): Handovers {
  const sessions = sql<{ id: number; opened_by: string; opened_at: string; handover_json: string }>(`
    SELECT id, opened_by, opened_at, handover_json FROM cash_sessions
    WHERE opened_at >= @start AND opened_at < @end AND handover_json IS NOT NULL ORDER BY opened_at, id`).all(
    view.bounds,
  );
  const handovers: Handovers = { issues: [], taken: new Map(), given: new Map() };

  for (const { id: session_id, opened_by: taker_id, opened_at: at, handover_json } of sessions) {
    if (parseJson(handover_json) === undefined) {
      const unreadable = { kind: 'handover_unreadable', at, ...view.person(null), session_id } as const;
      if (view.userId === null) handovers.issues.push(unreadable);
      continue;
    }
    const handover = parseHandover(handover_json);
    if (!handover) continue;
    const { previous, counted_by, rows } = handover;
    const lines = rows.map(({ name, expected, counted }) => ({ name, expected, counted }));
    const short = lines.filter(({ expected, counted }) => counted < expected);
    const extra = lines.filter(({ expected, counted }) => counted > expected);
    const giver = view.person(previous ? openerOf(previous.session_id) : null);
    if (short.length + extra.length === 0 || !view.includes(giver.user_id, taker_id)) continue;

    const issue: HandoverIssue = {
      kind: 'handover',
      at,
      user_id: giver.user_id,
      name: giver.name ?? previous?.cashier_name ?? null,
      session_id,
      taker_id,
      taker_name: view.person(taker_id).name ?? counted_by,
      short,
      extra,
    };
    handovers.issues.push(issue);
    handovers.taken.set(session_id, issue);
    if (previous) handovers.given.set(previous.session_id, issue);
  }
  return handovers;
}

function openerOf(sessionId: number): string | null {
  return sqlValue<string>('SELECT opened_by FROM cash_sessions WHERE id = ?').get(sessionId) ?? null;
}
