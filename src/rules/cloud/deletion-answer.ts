import { type Fields, isOneOf, trimmedText } from '../fields.ts';

const OPEN_STATUSES = ['pending', 'processing'] as const;
const CLOUD_DELETION_FINAL_STATUSES = ['approved', 'completed', 'deleted'] as const;
const DECLINED_STATUSES = ['cancelled', 'rejected'] as const;
const CLOUD_DELETION_KNOWN_STATUSES = [...OPEN_STATUSES, ...CLOUD_DELETION_FINAL_STATUSES, ...DECLINED_STATUSES];

export interface DeletionAnswer {
  status: (typeof CLOUD_DELETION_KNOWN_STATUSES)[number];
  requestId: string;
  statusToken: string;
}

/** The data is gone. */
export const isDeletionFinal = (status: unknown) => isOneOf(CLOUD_DELETION_FINAL_STATUSES, status);

/** The data stays. */
export const isDeletionDeclined = (status: unknown) => isOneOf(DECLINED_STATUSES, status);

/** Throws for an unknown status, and for an open request without the id and token that are needed to track it. */
export function validateCloudDeletionResponse(answer: Fields, knownId = '', knownToken = ''): DeletionAnswer {
  const status = trimmedText(answer.status).toLowerCase();
  if (!isOneOf(CLOUD_DELETION_KNOWN_STATUSES, status)) {
    throw new Error('Cloud deletion returned an unknown or missing status');
  }
  const requestId = trimmedText(answer.request_id) || knownId;
  const statusToken = trimmedText(answer.status_token) || knownToken;
  if (isOneOf(OPEN_STATUSES, status) && !(requestId && statusToken)) {
    throw new Error('Cloud deletion response omitted tracking details');
  }
  return { status, requestId, statusToken };
}
