import { isDatabaseOpen } from '../../db/connection.ts';
import type { ReplacementJournalHandle } from '../../db/replacement/journal.ts';
import type { DriveTokenState } from './drive-link.ts';
import { databaseAccountSubject, readRestoreIntent } from './intent.ts';

/** The live database is the one from before ("recovered"), it was replaced ("committed"), or nobody can tell. */
export type RecoveryDecision = 'recovered' | 'committed' | 'ambiguous';

/** Every replacement drops the Drive binding, so a binding that is still there shows that none took place. */
export function databaseRestoreRecoveryDecision(
  journal: ReplacementJournalHandle | null,
  token: DriveTokenState,
): RecoveryDecision {
  // The old database could not be put back. The journal's snapshot may be the only copy, so the next start needs it.
  if (journal?.phase === 'prepared' && !isDatabaseOpen()) return 'ambiguous';
  if (token.kind === 'absent') return 'recovered';

  const live = databaseAccountSubject();
  if (token.kind === 'unreadable' || !live.known) return 'ambiguous';

  const baseline = readRestoreIntent().database_account_subject;
  if (baseline === null) return 'ambiguous';
  if (baseline !== undefined) return baseline === live.value ? 'recovered' : 'committed';
  const isStillBound = token.boundSubject === null ? live.value !== null : live.value === token.boundSubject;
  return isStillBound ? 'recovered' : 'ambiguous';
}
