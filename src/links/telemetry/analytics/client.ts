/** The process's one PostHog client. It exists only while something may be sent, and its package loads with it. */
import type { EventMessage, PostHog } from 'posthog-node';
import { getOfflineModeAbortSignal } from '../../../platform/offline-mode.ts';
import { withShutdownTimeout } from '../../../platform/shutdown-timeout.ts';
import { scrubPostHogEvent } from '../../../rules/analytics/scrub.ts';
import { type PostHogConfig, postHogNetworkSuppressed } from './config.ts';
import { type ConsentState, getConsentState, invalidatePostHogConsentCache, permittedProject } from './consent.ts';

/** Well under the time limit of a shutdown step, because a step that times out leaves the database open. */
const POSTHOG_SHUTDOWN_TIMEOUT_MS = 2000;

interface Connection {
  key: string;
  client: Promise<PostHog>;
  /** Once it has fired, the client's events are dropped and its requests go nowhere. */
  retirement: AbortController;
}

/** Hands work to the client, in the order of the calls. */
export type Send = (work: (client: PostHog) => void) => void;

let current: Connection | undefined;

/** Runs the step when anything may be sent. Analytics are best effort, so whatever fails here is dropped. */
export function withAnalytics(step: (send: Send, consent: ConsentState) => void): void {
  try {
    if (postHogNetworkSuppressed()) return;
    const consent = getConsentState();
    const project = permittedProject(consent);
    if (project) step((work) => void activeClient(project).then(work).catch(ignore), consent);
  } catch {
    // The database is closed or being replaced.
  }
}

/** Ends the client, after it has sent what it holds unless `flush` is false. Never rejects. */
export async function stopPostHog({ flush = true } = {}): Promise<void> {
  invalidatePostHogConsentCache();
  const connection = current;
  current = undefined;
  if (connection) await close(connection, flush && !postHogNetworkSuppressed());
}

function activeClient(project: PostHogConfig): Promise<PostHog> {
  const key = `${project.host}\n${project.token}`;
  if (current?.key !== key) {
    if (current) void close(current, false);
    const retirement = new AbortController();
    current = { key, retirement, client: createClient(project, retirement.signal) };
  }
  return current.client;
}

async function close({ client, retirement }: Connection, flush: boolean): Promise<void> {
  if (!flush) retirement.abort();
  const shutdown = client.then((posthog) => posthog.shutdown(POSTHOG_SHUTDOWN_TIMEOUT_MS));
  await withShutdownTimeout(shutdown, 'PostHog', undefined, POSTHOG_SHUTDOWN_TIMEOUT_MS).catch(ignore);
  retirement.abort();
}

async function createClient({ token, host }: PostHogConfig, retired: AbortSignal): Promise<PostHog> {
  const { PostHog } = await import('posthog-node');
  return new PostHog(token, {
    host,
    isServer: false,
    disableGeoip: false,
    enableLocalEvaluation: false,
    flushAt: 1,
    flushInterval: 0,
    fetch: (url, request) => transmit(url, request, retired),
    beforeSend: (event) => (retired.aborted ? null : permittedForm(event)),
  });
}

/** Consent is checked when an event is sent, not when it was captured. */
function permittedForm(event: EventMessage): EventMessage | null {
  try {
    const { environment, level, diagnosticsEnabled } = getConsentState();
    const options = { telemetryEnabled: level !== 'off', accountLinked: level === 'full' };
    return environment && scrubPostHogEvent(event, { ...options, allowExceptions: diagnosticsEnabled });
  } catch {
    return null;
  }
}

/** A request that may no longer be made is answered here, so that the client does not keep retrying it. */
async function transmit(url: string, request: RequestInit, retired: AbortSignal): Promise<Response> {
  const isSilenced = () => retired.aborted || postHogNetworkSuppressed();
  const signals = [retired, getOfflineModeAbortSignal(), ...(request.signal ? [request.signal] : [])];
  try {
    if (!isSilenced()) return await fetch(url, { ...request, signal: AbortSignal.any(signals) });
  } catch (error) {
    if (!isSilenced()) throw error;
  }
  return new Response(null, { status: 204 });
}

function ignore(): void {}
