import { randomUUID } from 'node:crypto';
import { startInDatabase, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { getSettingValue, isSettingTrue } from '../../db/settings/settings-store.ts';
import { isDiagnosticsTransmissionEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import { isOperationReference } from '../../rules/diagnostics/operation-failure.ts';
import { DIAGNOSTIC_SCHEMA_VERSION, isExactAnswer } from '../../rules/diagnostics/report.ts';
import { isSafeInteger, parseJson } from '../../rules/fields.ts';
import { saveSettings } from '../settings/values.ts';
import { availableTransports, cloudLink } from './links.ts';

/*
 * The cloud service keeps its own record of the owner's consent. Every local choice has a change id and is pending until
 * exactly that id has been acknowledged, so a late answer to an older choice changes nothing. Every call to the service
 * begins in its caller's admission to the database, which must end at the first wait.
 */

const CONSENT_PATH = '/api/pos/diagnostics-consent';
const WITHDRAWN = { diagnostics_consent: false, diagnostics_settings_explicit: true };

interface RemoteState {
  enabled: boolean;
  revision: number;
}

interface Choice {
  enabled: boolean;
  changeId: string;
  /** The remote record takes this choice only if it has none yet. */
  initialize?: boolean;
}

export const isConsentSyncPending = () => isSettingTrue('diagnostics_consent_sync_pending');
const isChoiceExplicit = () => isSettingTrue('diagnostics_settings_explicit');
const storedChangeId = () => getSettingValue('diagnostics_consent_change_id');
export const isLatestChoice = (changeId: string) => storedChangeId() === changeId;

/** Marks the settings as the owner's own choice and gives its change id, the pending one if there is one. */
export function recordExplicitChoice(): string {
  const stored = storedChangeId();
  const changeId = isConsentSyncPending() && isOperationReference(stored) ? stored : randomUUID();
  saveSettings({ diagnostics_settings_explicit: true, ...pendingChange(changeId) });
  return changeId;
}

/** The acknowledged remote state, or null while the choice stays pending. Throws only when the signal has fired. */
export async function postDiagnosticsConsent(choice: Choice, signal?: AbortSignal): Promise<RemoteState | null> {
  try {
    const body = JSON.stringify({
      schema_version: DIAGNOSTIC_SCHEMA_VERSION,
      enabled: choice.enabled,
      change_id: choice.changeId,
      initialize_if_unconfigured: choice.initialize || undefined,
    });
    const response = await cloudLink.get().signedFetch(CONSENT_PATH, { method: 'POST', body, signal });
    const answer = parseJson(await response.text());
    return await withDatabaseRequest(() => applyAnswer(choice, response, answer), signal);
  } catch (error) {
    if (signal?.aborted) throw error;
    log.debug('[CloudSync] diagnostics consent sync failed (non-fatal)');
    return null;
  }
}

/** Brings both records into agreement, and tells whether reports may then go over the signed link. */
export async function reconcileDiagnosticsConsent(): Promise<boolean> {
  if (!availableTransports()?.includes('signed')) return false;
  if (isConsentSyncPending()) return repostPendingChoice();
  return followRemoteRecord().catch(() => false);
}

/** Called when the receiver answers a report by saying that it has no consent on record. */
export function withdrawConsentAsTold(): void {
  saveSettings({ ...WITHDRAWN, diagnostics_consent_remote_initialized: true, diagnostics_consent_sync_pending: false });
}

function applyAnswer(choice: Choice, response: Response, answer: unknown): RemoteState | null {
  const refusal = response.status === 409 ? readDeletionRefusal(answer) : null;
  const state = refusal ?? (response.ok ? readAcceptance(answer, choice) : null);
  if (!state) log.debug('[CloudSync] diagnostics consent acknowledgment was invalid');
  if (!state || !isLatestChoice(choice.changeId)) return null;
  saveSettings({
    diagnostics_consent_sync_pending: false,
    ...remoteRecordSeen(state),
    ...(refusal && { ...WITHDRAWN, diagnostics_transmission_enabled: false }),
    ...(choice.initialize && !state.enabled && WITHDRAWN),
  });
  return state;
}

async function repostPendingChoice(): Promise<boolean> {
  const changeId = storedChangeId();
  if (!isOperationReference(changeId)) return false;
  const initialize = !isChoiceExplicit() && !isSettingTrue('diagnostics_consent_remote_initialized');
  const state = await postDiagnosticsConsent({ enabled: isDiagnosticsTransmissionEnabled(), changeId, initialize });
  return withDatabaseRequest(
    () => state?.enabled === true && !isConsentSyncPending() && isDiagnosticsTransmissionEnabled(),
  );
}

async function followRemoteRecord(): Promise<boolean> {
  const response = await cloudLink.get().signedFetch(CONSENT_PATH, { method: 'GET' });
  const remote = readRemoteRecord(parseJson(await response.text()));
  return response.ok && remote !== null && startInDatabase(() => agreeWith(remote));
}

async function agreeWith(remote: RemoteState & { initialized: boolean }): Promise<boolean> {
  if (isChoiceExplicit() && !isDiagnosticsTransmissionEnabled()) {
    const state = await postNewChoice({ enabled: false });
    return withDatabaseRequest(() => state?.enabled === false && !isConsentSyncPending());
  }
  if (!remote.initialized) {
    const eligible = !isChoiceExplicit() && isDiagnosticsTransmissionEnabled();
    const state = await postNewChoice({ enabled: eligible, initialize: eligible });
    return withDatabaseRequest(() => state?.enabled === true && isDiagnosticsTransmissionEnabled());
  }
  saveSettings({ ...(remote.enabled ? { diagnostics_consent: true } : WITHDRAWN), ...remoteRecordSeen(remote) });
  return isDiagnosticsTransmissionEnabled();
}

function postNewChoice(choice: Omit<Choice, 'changeId'>): Promise<RemoteState | null> {
  const changeId = randomUUID();
  saveSettings(pendingChange(changeId));
  return postDiagnosticsConsent({ ...choice, changeId });
}

function pendingChange(changeId: string) {
  return { diagnostics_consent_sync_pending: true, diagnostics_consent_change_id: changeId };
}

function remoteRecordSeen({ revision }: RemoteState) {
  return { diagnostics_consent_revision: revision, diagnostics_consent_remote_initialized: true };
}

function readAcceptance(answer: unknown, choice: Choice): RemoteState | null {
  const state = readState(answer, { disposition: 'accepted' });
  return choice.initialize || state?.enabled === choice.enabled ? state : null;
}

function readDeletionRefusal(answer: unknown): RemoteState | null {
  const state = readState(answer, { disposition: 'rejected', reason_code: 'deletion_pending' });
  return state?.enabled === false ? state : null;
}

function readRemoteRecord(answer: unknown): (RemoteState & { initialized: boolean }) | null {
  for (const initialized of [true, false]) {
    const state = readState(answer, { initialized });
    if (state) return { ...state, initialized };
  }
  return null;
}

/** Reads the remote state from an answer. Null unless its other fields are exactly the `expected` ones. */
function readState(answer: unknown, expected: Record<string, string | boolean>): RemoteState | null {
  if (!isExactAnswer(answer, ['enabled', 'revision', ...Object.keys(expected)])) return null;
  const { enabled, revision } = answer;
  const matches = Object.entries(expected).every(([name, value]) => answer[name] === value);
  return matches && typeof enabled === 'boolean' && isSafeInteger(revision) && revision >= 0
    ? { enabled, revision }
    : null;
}
