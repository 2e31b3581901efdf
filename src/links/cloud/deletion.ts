/**
 * The request to delete the store's data in the cloud. The intent is stored and the outboxes are emptied before the
 * request leaves, so whatever becomes of it, nothing is sent afterwards.
 */

import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import { SWITCHED_OFF } from '../../db/settings/cloud-defaults.ts';
import { getSettingValue, settingOr } from '../../db/settings/settings-store.ts';
import { sql } from '../../db/sql.ts';
import { endpoint } from '../../rules/cloud/addresses.ts';
import {
  type DeletionAnswer,
  isDeletionDeclined,
  isDeletionFinal,
  validateCloudDeletionResponse,
} from '../../rules/cloud/deletion-answer.ts';
import { type Fields, textOrUndefined } from '../../rules/fields.ts';
import { waitForDiagnostics } from '../../shop/diagnostics/background.ts';
import { readSecretSetting } from '../../shop/settings/secret-settings.ts';
import { reloadCloudLink, stopCloudLink } from './activity.ts';
import { admitted, admittedUnlessHalted, admittedUntilFirstWait, runBackground } from './background.ts';
import {
  assertAccepted,
  readAnswer,
  refusalText,
  throwIfRequestAborted,
  trackedFetch,
  waitForCloudNetworkIdle,
} from './network.ts';
import { eventOutbox } from './order-events.ts';
import {
  isDeletionUnresolved,
  loadSettings,
  type SettingChanges,
  storedServerUrl,
  writeCloudSettings,
} from './settings.ts';
import { signedPost } from './signed-request.ts';
import { assertNoDeletionRunning, isHalted, isShuttingDown, link } from './state.ts';
import { ticketOutbox } from './ticket-push.ts';

export const DELETION_CONFIRMATION = 'DELETE CLOUD DATA';

const OUTBOX_TABLES = ['cloud_sync_outbox', 'support_ticket_outbox', 'store_diagnostics_outbox'];

const NO_OPEN_REQUEST = { cloud_deletion_request_id: '', cloud_deletion_status_token: '', cloud_deletion_outcome: '' };

/** After a cancel or a refusal. The services themselves stay switched off. */
const STILL_REGISTERED = { ...NO_OPEN_REQUEST, cloud_registration_status: 'registered' };

const FORGOTTEN = {
  ...NO_OPEN_REQUEST,
  cloud_registration_status: 'deleted',
  cloud_api_key: '',
  cloud_store_id: '',
  cloud_pos_id: '',
  cloud_pos_hash: '',
  cloud_device_secret: '',
  cloud_device_created_at: '',
  cloud_email_verification_sent_at: '',
  cloud_email_verified: false,
  cloud_verification_welcome_requested: '0',
};

/** The service said no. After any other failure nobody knows whether it has acted. */
class DeletionRejected extends Error {}

export async function deleteCloudData(signal?: AbortSignal): Promise<{ status: string; request_id?: string }> {
  throwIfRequestAborted(signal);
  if (link.cloudDeletionInProgress) throw new Error('Cloud deletion already in progress');
  if (isDeletionUnresolved() && !mayBeSubmittedAgain()) {
    throw new Error('Cloud deletion is already pending; resolve or retry it before submitting another request');
  }
  link.cloudDeletionInProgress = true;
  try {
    const { status, requestId } = await runDeletion(signal);
    return { status, request_id: requestId || undefined };
  } finally {
    link.cloudDeletionInProgress = false;
    // A maintenance that ended meanwhile could not do it.
    runBackground(admittedUnlessHalted(reloadCloudLink), 'reload');
  }
}

/** A "pending" without an id was cut off before its answer. It can be neither checked nor cancelled, only repeated. */
function mayBeSubmittedAgain(): boolean {
  const status = getSettingValue('cloud_deletion_status');
  return status === 'failed' || (status === 'pending' && !getSettingValue('cloud_deletion_request_id'));
}

/** The till does not wait for the service: a backup or a restore may run before the request leaves, and before its answer. */
async function runDeletion(signal?: AbortSignal): Promise<DeletionAnswer> {
  const inSameDatabase = bindToDatabase(signal);
  stopCloudLink();
  await Promise.allSettled([eventOutbox.running, ticketOutbox.running, waitForDiagnostics()]);
  await waitForCloudNetworkIdle();
  const { request, answering } = await inSameDatabase(() => {
    leaveCloud({
      ...NO_OPEN_REQUEST,
      cloud_registration_status: 'deletion_pending',
      cloud_deletion_status: 'pending',
      cloud_last_error: '',
    });
    return { request: openRequest(), answering: submitDeletion(signal) };
  });
  try {
    const answer = await answering;
    await recordFor(request, () => leaveCloud({ ...progressOf(answer), telemetry_anon_id: randomUUID() }));
    return answer;
  } catch (error) {
    const outcome = error instanceof DeletionRejected ? 'rejected' : 'unknown';
    if (!isShuttingDown()) await recordFor(request, () => recordFailure(outcome, 'Cloud data deletion failed'));
    throw error;
  }
}

async function submitDeletion(signal?: AbortSignal): Promise<DeletionAnswer> {
  const body = { confirmation: DELETION_CONFIRMATION };
  const response = await signedPost('/api/pos/cloud-data/delete', body, { signal, allowDuringDeletion: true });
  const fields = await readAnswer(response, signal);
  if (!response.ok) throw new DeletionRejected(refusalText(fields.error, 'Cloud deletion failed', response));
  const answer = validateCloudDeletionResponse(fields);
  if (isDeletionDeclined(answer.status)) throw new DeletionRejected(`Cloud deletion was ${answer.status}`);
  return answer;
}

/** The open request as stored, or as the service now describes it; null when there is none. */
export async function getDeletionRequestStatus({
  allowRemote = true,
  signal,
}: {
  allowRemote?: boolean;
  signal?: AbortSignal;
}): Promise<Fields | null> {
  throwIfRequestAborted(signal);
  return admittedUntilFirstWait(async () => {
    const requestId = settingOr('cloud_deletion_request_id', '');
    const statusToken = readSecretSetting('cloud_deletion_status_token');
    if (!requestId || !statusToken) return null;
    if (allowRemote) return refreshStatus(requestId, statusToken, signal);
    return { request_id: requestId, status: settingOr('cloud_deletion_status', 'pending') };
  }, signal);
}

/** Unsigned, because the API key may have gone with the data: the id and the token are its only credentials. */
async function refreshStatus(requestId: string, statusToken: string, signal?: AbortSignal): Promise<Fields> {
  const request = openRequest();
  try {
    const query = `id=${encodeURIComponent(requestId)}&token=${encodeURIComponent(statusToken)}`;
    const url = endpoint(storedServerUrl(), `/api/cloud-data/deletion-request/status?${query}`);
    const response = await trackedFetch(url, { signal });
    const fields = await readAnswer(response, signal);
    assertNoDeletionRunning();
    assertAccepted(response, 'Deletion status failed', fields.error);
    const progress = progressOf(validateCloudDeletionResponse(fields, requestId, statusToken));
    await recordFor(request, () => record({ ...progress, cloud_last_error: '' }));
    return fields;
  } catch (error) {
    if (!isHalted()) await recordFor(request, () => recordFailure('unknown', 'Cloud deletion status check failed'));
    throw error;
  }
}

export async function cancelDeletionRequest(signal?: AbortSignal): Promise<{ status: string }> {
  throwIfRequestAborted(signal);
  assertNoDeletionRunning();
  return admittedUntilFirstWait(async () => {
    assertNoDeletionRunning();
    const request_id = getSettingValue('cloud_deletion_request_id');
    if (!request_id) throw new Error('No pending deletion request');
    const request = openRequest();
    const path = '/api/pos/cloud-data/deletion-request/cancel';
    const response = await signedPost(path, { request_id }, { signal, allowDuringDeletion: true });
    const answer = await readAnswer(response, signal);
    assertNoDeletionRunning();
    assertAccepted(response, 'Cancellation failed', answer.error);
    await recordFor(request, () => record({ ...STILL_REGISTERED, cloud_deletion_status: 'cancelled' }));
    return { status: textOrUndefined(answer.status) ?? 'cancelled' };
  }, signal);
}

/** Tells the open request from any other. A new one has another id, and a reset gives the till another identity. */
function openRequest(): string {
  return `${getSettingValue('cloud_pos_hash')} ${getSettingValue('cloud_deletion_request_id')}`;
}

/** Writes what came of a request, also after a backup or a restore, but not when it is no longer the open one. */
function recordFor(request: string, write: () => void): Promise<void> {
  return admitted(() => {
    if (openRequest() === request) write();
  });
}

function progressOf({ status, requestId, statusToken }: DeletionAnswer): SettingChanges {
  if (isDeletionFinal(status)) return { ...FORGOTTEN, cloud_deletion_status: status };
  if (isDeletionDeclined(status)) return { ...STILL_REGISTERED, cloud_deletion_status: status };
  return {
    cloud_deletion_status: status,
    cloud_deletion_request_id: requestId,
    cloud_deletion_status_token: statusToken,
  };
}

function leaveCloud(changes: SettingChanges): void {
  withTxn(() => {
    for (const table of OUTBOX_TABLES) sql(`DELETE FROM ${table}`).run();
    record({ ...SWITCHED_OFF, ...changes });
  });
}

/** The id and token of an open request stay, so that a later check can still learn the answer. */
function recordFailure(outcome: 'unknown' | 'rejected', message: string): void {
  record({
    cloud_deletion_status: 'failed',
    cloud_deletion_outcome: outcome,
    cloud_connected: false,
    cloud_last_error: message,
  });
}

/** Writes at once: every caller holds an admission. */
function record(changes: SettingChanges): void {
  writeCloudSettings(changes);
  link.settings = loadSettings(false);
}
