/** Queues of macOS and Linux, through the CUPS commands. */
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { fieldsOf, trimmedText } from '../../rules/fields.ts';
import { CUPS_IN_ENGLISH, type PrintSystem } from '../print-system.ts';
import { CANCELLED, failure, type PrintDispatchResult } from '../results.ts';
import { newPayloadPath, withStagedFile } from '../staged-file.ts';

const QUEUE_CHECK_TIMEOUT_MS = 5000;
const SUBMIT_TIMEOUT_MS = 20_000;

export const QUEUE_DISABLED = 'print queue is disabled';
export const QUEUE_NOT_ACCEPTING = 'print queue is not accepting jobs';

export async function printViaCups(
  data: Uint8Array,
  queue: string,
  signal: AbortSignal | undefined,
  system: PrintSystem,
): Promise<PrintDispatchResult> {
  const label = `"${queue || 'default'}"`;
  const problem = await describeCupsQueueProblem(queue, signal, system);
  if (signal?.aborted) return failure(CANCELLED);
  if (problem) {
    log.error(`[Printer] CUPS print aborted for ${label}:`, problem);
    return failure(problem);
  }

  const path = newPayloadPath();
  // A queue may have banner pages, which a receipt printer would print as text.
  const args = [...(queue ? ['-d', queue] : []), '-o', 'raw', '-o', 'job-sheets=none', path];
  try {
    const output = await withStagedFile(path, data, () =>
      system.run('lp', args, { timeout: SUBMIT_TIMEOUT_MS, signal }),
    );
    log.info(`[Printer] CUPS print queued for ${label} (${output.trim()})`);
    return { ok: true };
  } catch (error) {
    const detail = trimmedText(fieldsOf(error).stderr) || errorMessage(error).trim();
    log.error(`[Printer] CUPS print failed for ${label}:`, detail);
    return failure(detail || `CUPS print failed for ${label}`);
  }
}

/** A stopped queue would accept the job and hold it without an error. A check that cannot run never stops a print. */
async function describeCupsQueueProblem(queue: string, signal: AbortSignal | undefined, system: PrintSystem) {
  // `lpstat` would read such a name as an option.
  if (!queue || queue.startsWith('-')) return undefined;
  const lpstat = (option: string) =>
    system.run('lpstat', [option, queue], { timeout: QUEUE_CHECK_TIMEOUT_MS, signal, env: CUPS_IN_ENGLISH });
  try {
    const state = await lpstat('-p');
    if (/\bdisabled\b/i.test(state)) {
      const since = /disabled since.*/i.exec(state)?.[0];
      return since?.trim().replace(/\s+-$/, '') ?? QUEUE_DISABLED;
    }
    return /not accepting/i.test(await lpstat('-a')) ? QUEUE_NOT_ACCEPTING : undefined;
  } catch {
    return undefined;
  }
}
