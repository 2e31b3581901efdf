import { isOneOf } from '../../rules/fields.ts';

const CLOUD_DELETION_STATUSES = ['pending', 'processing', 'approved', 'completed', 'deleted', 'failed', 'unknown'];

/** While the owner's data is being deleted from the cloud, or has been, no new diagnostics may go there. */
export function isCloudDeletionBlocking(status: string | null): boolean {
  return isOneOf(CLOUD_DELETION_STATUSES, status);
}
