export type RestoreMode = 'direct' | 'data_only';

export interface RestoreAttempt {
  readonly mode: RestoreMode;
  /** 0 when the source could not be read. */
  readonly backupSchemaVersion: number;
  readonly currentSchemaVersion: number;
}

/** `cleanupPending` says that the restore succeeded, but a step after its commit failed. */
export type RestoreResult = RestoreAttempt & { readonly tablesRestored: number } & (
    | { readonly success: true; readonly committed: true; readonly cleanupPending: boolean }
    | { readonly success: false; readonly error: string }
  );

export function restored(attempt: RestoreAttempt, tablesRestored: number, cleanupPending = false): RestoreResult {
  return { success: true, ...attempt, tablesRestored, committed: true, cleanupPending };
}

export function notRestored(attempt: RestoreAttempt, error: string): RestoreResult {
  return { success: false, ...attempt, tablesRestored: 0, error };
}
