import { noteSupportSnapshotWrite } from '../../links/support/snapshot/changes.ts';
import { log } from '../../platform/log.ts';
import { on } from '../../shop/events.ts';

export function wireSupport(): void {
  on('writeAnswered', ({ path }) => {
    try {
      noteSupportSnapshotWrite(path);
    } catch (error) {
      log.warn('[SupportSnapshot] Could not note the change:', error);
    }
  });
}
