import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { noteSupportSnapshotWrite } from '../../links/support/snapshot/changes.ts';
import { log } from '../../platform/log.ts';
import { on } from '../../shop/events.ts';

export function wireSupport(): void {
  on('writeAnswered', ({ path }) =>
    // A request that waited for a printer may be answered during maintenance.
    withDatabaseRequest(() => noteSupportSnapshotWrite(path)).catch((error) =>
      log.warn('[SupportSnapshot] Could not note the change:', error),
    ),
  );
}
