import { isKdsEnabled, isServerAppEnabled } from '../../db/settings/switches.ts';
import { Refusal } from '../../rules/refusal.ts';
import type { Guard } from './router.ts';

export const requireKdsEnabled = switchGuard(isKdsEnabled, 403, 'KDS is disabled for this business');

/** For routes that should not even show that there is a kitchen display. */
export const requireKdsEnabledOr404 = switchGuard(isKdsEnabled, 404, 'Not found');

export const requireServerAppEnabled = switchGuard(isServerAppEnabled, 404, 'Not found');

function switchGuard(isOn: () => boolean, status: number, message: string): Guard {
  return (_req, _res, next) => {
    if (!isOn()) throw new Refusal(status, message);
    next();
  };
}
