import { withDatabaseRequest } from '../../../db/maintenance/admission.ts';
import { envFlag } from '../../../platform/environment.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { sweepUnacknowledgedMessages } from '../messages.ts';
import { isMessagingOn, service, setTimer, stopTimers } from '../state.ts';
import { after } from '../timing.ts';
import { ignore, inBackground } from '../work.ts';
import { runScheduledAutomationSweep } from './sweep.ts';

const AUTOMATION_SWEEP_INTERVAL_MS = 5 * MINUTE_MS;

/** Starts the period afresh, or stops it while messaging is off. */
export function ensureAutomationTimer(): void {
  stopTimers('automation');
  if (!isMessagingOn() || envFlag('MIREL_WHATSAPP_SOCKET_DISABLED')) return;
  setTimer('automation', after(AUTOMATION_SWEEP_INTERVAL_MS, tick));
}

function tick(): void {
  ensureAutomationTimer();
  if (isMessagingOn()) inBackground('automation_sweep_failed', runSweeps());
}

async function runSweeps(): Promise<void> {
  await withDatabaseRequest(() => sweepUnacknowledgedMessages()).catch(ignore);
  if (service.state === 'connected') await runScheduledAutomationSweep();
}
