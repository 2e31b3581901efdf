/** When the runtime counts as working, and what to do when it does not. Pure, so that no window is needed to test it. */
import type { RuntimeState } from '../../app/runtime.ts';

export const RUNTIME_RELAUNCH_ATTEMPT_FLAG = '--mirel-runtime-relaunch-attempt';

export interface RuntimeCondition {
  state: RuntimeState;
  services: { main: boolean; kds: boolean; serverApp: boolean };
  shutdownRequested: boolean;
}

export function isRuntimeHealthy({ state, services, shutdownRequested }: RuntimeCondition): boolean {
  return state === 'ready' && !shutdownRequested && services.main && services.kds && services.serverApp;
}

export function decideRuntimeActivationAction(condition: RuntimeCondition & { hasWindow: boolean }) {
  if (condition.shutdownRequested || condition.state === 'stopping') return 'ignore';
  if (condition.state === 'starting') return 'wait';
  if (!isRuntimeHealthy(condition)) return 'relaunch';
  return condition.hasWindow ? 'show' : 'create';
}

/** Calls `onRelaunch` for the first request only. The returned function is true for that request. */
export function createRelaunchGate(onRelaunch: (reason: string) => unknown): (reason: string) => boolean {
  let isRequested = false;
  return (reason) => {
    if (isRequested) return false;
    isRequested = true;
    onRelaunch(reason);
    return true;
  };
}

/** A relaunched process that fails before it ever became ready must not start a third. */
export function createRelaunchAttemptGuard(processCarriesAttemptFlag: boolean) {
  let isExhausted = processCarriesAttemptFlag;
  return {
    hasExhaustedAttempt: () => isExhausted,
    markRuntimeRecovered(): void {
      isExhausted = false;
    },
  };
}

interface Launch {
  /** The arguments after the executable. */
  args: readonly string[];
  isUnpackaged: boolean;
  workingFolder: string;
  disableGpu: boolean;
  hasSwitch(name: string): boolean;
}

export function relaunchArguments({ args, isUnpackaged, workingFolder, disableGpu, hasSwitch }: Launch): string[] {
  const kept = args.map((arg) => (isUnpackaged && arg === '.' ? workingFolder : arg));
  const wanted = [
    isUnpackaged && hasSwitch('no-sandbox') && '--no-sandbox',
    (disableGpu || hasSwitch('disable-gpu')) && '--disable-gpu',
    isUnpackaged && hasSwitch('disable-dev-shm-usage') && '--disable-dev-shm-usage',
    RUNTIME_RELAUNCH_ATTEMPT_FLAG,
  ];
  return [...kept, ...wanted.flatMap((flag) => (flag && !kept.includes(flag) ? [flag] : []))];
}
