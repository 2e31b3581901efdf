import type { AuthorizationAuditRow } from '../../db/rows/staff.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Overrides } from '../../rules/access/permission-decisions.ts';
import { type Fields, toText } from '../../rules/fields.ts';

const DEFAULT_PAGE = 50;
const MAX_PAGE = 200;

type Change = Pick<AuthorizationAuditRow, 'batch_id' | 'actor_user_id' | 'target_type' | 'target_id'>;

/** Writes one row for each permission whose override differs. */
export function auditOverrideChanges(change: Change, previous: Overrides, next: Overrides): void {
  for (const permission_id of new Set([...previous.keys(), ...next.keys()])) {
    const effects = {
      previous_effect: previous.get(permission_id) ?? null,
      next_effect: next.get(permission_id) ?? null,
    };
    if (effects.previous_effect === effects.next_effect) continue;
    insertRow<AuthorizationAuditRow>('authorization_audit_log', {
      ...change,
      permission_id,
      ...effects,
      created_at: now(),
    });
  }
}

/** Newest first. A client pages back by passing the smallest id that it holds as `before_id`. */
export function listPermissionAudit(query: Fields) {
  const limit = Math.min(Math.max(leadingInteger(query.limit) || DEFAULT_PAGE, 1), MAX_PAGE);
  const beforeId = leadingInteger(query.before_id);
  return sql<AuthorizationAuditRow & { actor_name: string | null }>(
    `SELECT audit.*, users.name AS actor_name
     FROM authorization_audit_log audit LEFT JOIN users ON users.id = audit.actor_user_id
     WHERE audit.id < ? ORDER BY audit.id DESC LIMIT ?`,
  ).all(beforeId > 0 ? beforeId : Number.MAX_SAFE_INTEGER, limit);
}

function leadingInteger(value: unknown): number {
  return Number.parseInt(toText(value), 10);
}
