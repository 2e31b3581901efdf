type CheckRun = () => Promise<unknown>;

/**
 * The updater's events do not say which check they belong to. So while a cancelled check has not settled, no event
 * counts and no new check starts; the latest one asked for waits its turn.
 */
export function createUpdateCheckTracker(shouldRunDeferred: () => boolean) {
  let accepted: { isSettled: boolean } | undefined;
  let invalidated: typeof accepted;
  let deferred: CheckRun | undefined;

  async function beginCheck(run: CheckRun): Promise<void> {
    if (invalidated) {
      deferred = run;
      return;
    }
    const check = { isSettled: false };
    accepted = check;
    try {
      await run();
    } finally {
      check.isSettled = true;
      if (invalidated === check) releaseDeferred();
    }
  }

  function releaseDeferred(): void {
    const next = deferred;
    invalidated = undefined;
    deferred = undefined;
    if (next && shouldRunDeferred()) void beginCheck(next);
  }

  return {
    /** The run handles its own failure. */
    beginCheck: (run: CheckRun) => void beginCheck(run),
    canAcceptCheckEvent: () => accepted !== undefined,
    invalidateActiveCheck(): void {
      // A finished check sends no more events, and waiting for it would block every later check.
      if (accepted && !accepted.isSettled) invalidated = accepted;
      accepted = undefined;
      deferred = undefined;
    },
  };
}
