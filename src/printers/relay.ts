/**
 * Lets a device without a printer print on a device that has one. The register only holds the bytes in memory: a ticket
 * that nobody prints within a minute fails rather than print late. There is no timer; calls check for expiry.
 */
import { randomUUID } from 'node:crypto';
import { MINUTE_MS } from '../rules/durations.ts';
import { sumOf } from '../rules/lists.ts';
import { refuse } from '../rules/refusal.ts';

const RELAY_MAX_BYTES = 2 * 1024 * 1024;
const RELAY_MAX_JOBS = 100;
const RELAY_MAX_TOTAL_BYTES = 32 * 1024 * 1024;
const RELAY_STATION_TIMEOUT_MS = 15_000;
const RELAY_PENDING_TIMEOUT_MS = MINUTE_MS;
const RELAY_PRINTING_TIMEOUT_MS = MINUTE_MS;
const RELAY_KEEP_FINISHED_MS = 300_000;
const MAX_STATION_NAME_LENGTH = 80;
const MAX_ERROR_LENGTH = 300;

const NO_BYTES = Buffer.alloc(0);

interface RelayJob {
  readonly id: string;
  /** Held only while the ticket waits. */
  data: Buffer;
  readonly createdAt: number;
  status: 'pending' | 'printing' | 'done' | 'failed';
  claimedAt?: number;
  stationId?: string;
  error?: string;
}

const jobs = new Map<string, RelayJob>();
const stations = new Map<string, { name: string; lastSeen: number }>();

export function relayStatus(): { stationOnline: boolean; stationName: string | null } {
  sweep();
  const [latest] = [...stations.values()].sort((a, b) => b.lastSeen - a.lastSeen);
  return { stationOnline: latest !== undefined, stationName: latest?.name ?? null };
}

export function enqueueRelayJob(data: Buffer): string {
  if (data.length === 0) refuse(400, 'Empty ticket');
  if (data.length > RELAY_MAX_BYTES) refuse(413, 'Ticket is too large');
  if (!relayStatus().stationOnline) refuse(409, 'No print station is online');
  const heldBytes = sumOf(jobs.values(), (job) => job.data.length);
  if (jobs.size >= RELAY_MAX_JOBS || heldBytes + data.length > RELAY_MAX_TOTAL_BYTES) {
    refuse(429, 'Too many tickets are waiting');
  }
  const id = randomUUID();
  jobs.set(id, { id, data, createdAt: Date.now(), status: 'pending' });
  return id;
}

/** Hands out the oldest waiting ticket, once. Asking keeps the station online. */
export function claimRelayJob(stationId: string, name: string): { id: string; data: Buffer } | undefined {
  stations.set(stationId, { name: name.slice(0, MAX_STATION_NAME_LENGTH) || 'Print station', lastSeen: Date.now() });
  sweep();
  const [job] = [...jobs.values()]
    .filter(({ status }) => status === 'pending')
    .sort((a, b) => a.createdAt - b.createdAt);
  if (!job) return undefined;
  const { id, data } = job;
  jobs.set(id, { ...job, status: 'printing', claimedAt: Date.now(), stationId, data: NO_BYTES });
  return { id, data };
}

export function finishRelayJob(id: string, stationId: string, ok: boolean, error: string): void {
  const job = jobs.get(id);
  if (job?.status !== 'printing' || job.stationId !== stationId) refuse(404, 'No such ticket for this station');
  if (ok) job.status = 'done';
  else fail(job, error.slice(0, MAX_ERROR_LENGTH) || 'Print failed');
}

export function relayJobStatus(id: string): Pick<RelayJob, 'status' | 'error'> {
  sweep();
  const { status, error } = jobs.get(id) ?? refuse(404, 'No such ticket');
  return { status, error };
}

function fail(job: RelayJob, error: string): void {
  job.status = 'failed';
  job.error = error;
  job.data = NO_BYTES;
}

function sweep(): void {
  const present = Date.now();
  for (const [id, { lastSeen }] of stations) {
    if (present - lastSeen > RELAY_STATION_TIMEOUT_MS) stations.delete(id);
  }
  for (const job of jobs.values()) {
    const age = present - job.createdAt;
    if (job.status === 'pending' && age > RELAY_PENDING_TIMEOUT_MS) fail(job, 'No print station took the ticket');
    if (job.status === 'printing' && present - (job.claimedAt ?? present) > RELAY_PRINTING_TIMEOUT_MS) {
      fail(job, 'The print station did not report back');
    }
    if ((job.status === 'done' || job.status === 'failed') && age > RELAY_KEEP_FINISHED_MS) jobs.delete(job.id);
  }
}
