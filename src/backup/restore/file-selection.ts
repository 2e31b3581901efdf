import { randomBytes } from 'node:crypto';
import { secretsMatch } from '../../platform/digest.ts';
import { host } from '../../platform/host.ts';

/**
 * The file is chosen at the machine, and the restore is ordered over HTTP. A single-use token joins the two, so that a
 * client can never name a path of its own.
 */
export interface RestoreFileSelection {
  readonly path: string;
  readonly token: string;
}

let pendingSelection: RestoreFileSelection | undefined;

/** Asks for a file. When none is chosen, an earlier choice stays valid. */
export async function pickRestoreFile(): Promise<{ canceled: true } | ({ canceled: false } & RestoreFileSelection)> {
  const path = await host().chooseRestoreFile();
  return path ? { canceled: false, ...rememberRestoreFileSelection(path) } : { canceled: true };
}

function rememberRestoreFileSelection(path: string): RestoreFileSelection {
  pendingSelection = { path, token: randomBytes(32).toString('hex') };
  return pendingSelection;
}

export function clearRestoreFileSelection(): void {
  pendingSelection = undefined;
}

export function peekRestoreFileSelection(token: string): string | undefined {
  return pendingSelection && secretsMatch(token, pendingSelection.token) ? pendingSelection.path : undefined;
}

export function consumeRestoreFileSelection(token: string): string | undefined {
  const path = peekRestoreFileSelection(token);
  if (path) clearRestoreFileSelection();
  return path;
}
