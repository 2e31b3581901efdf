import type { Ports } from '../../platform/ports.ts';

const PROBE_TIMEOUT_MS = 1500;

/** Whether all three listeners answer. Never rejects. */
export async function probeBackendHealth({ server, kds, serverApp }: Ports, timeoutMs = PROBE_TIMEOUT_MS) {
  const answers = await Promise.all([server, kds, serverApp].map((port) => isAnswering(port, timeoutMs)));
  return answers.every(Boolean);
}

async function isAnswering(port: number, timeoutMs: number): Promise<boolean> {
  try {
    const response = await fetch(`http://127.0.0.1:${port}/api/health`, { signal: AbortSignal.timeout(timeoutMs) });
    await response.body?.cancel();
    // A healthy listener answers 503 during a backup. Treating that as a failure would restart the register mid-backup.
    return response.ok || response.status === 503;
  } catch {
    return false;
  }
}
