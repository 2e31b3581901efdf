/** Heartbeat and commands over plain signed HTTP, while the relay cannot be reached. */
import { log } from '../../platform/log.ts';
import { runRepeatedly } from './background.ts';
import { pollCommands } from './commands/polling.ts';
import { HEARTBEAT_INTERVAL_MS, sendHeartbeat } from './heartbeat.ts';
import { type CloudConfig, link } from './state.ts';

const COMMAND_POLL_INTERVAL_MS = 10_000;

let timers: NodeJS.Timeout[] = [];

export function isHttpFallbackActive(): boolean {
  return timers.length > 0;
}

export function startHttpFallback({ sync_enabled, command_polling_enabled }: CloudConfig): void {
  if (isHttpFallbackActive()) return;
  link.relayMode = 'http_fallback';
  if (sync_enabled) timers.push(runRepeatedly(sendHeartbeat, 'heartbeat', HEARTBEAT_INTERVAL_MS));
  if (command_polling_enabled) timers.push(runRepeatedly(pollCommands, 'command polling', COMMAND_POLL_INTERVAL_MS));
  log.warn('[CloudSync] relay unavailable, falling back to HTTP polling');
}

/** A poll that is under way finishes. */
export function stopHttpFallback(): void {
  for (const timer of timers) clearInterval(timer);
  timers = [];
}
