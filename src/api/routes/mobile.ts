import { currentPairingCode, listPairedDevices, rotatePairingCode } from '../../links/cloud/pairing.ts';
import { errorMessage } from '../../rules/errors.ts';
import { Refusal } from '../../rules/refusal.ts';
import { answeredAs } from '../http/answered-as.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { failing, router } from '../http/router.ts';

const UNREACHABLE = 'Could not reach Dunmere';
const UNCLAIMED =
  'This POS hasn’t been claimed in Dunmere yet. Complete registration in Dunmere, then try generating a pairing code again.';

const isUnregisteredCloudError = (error: unknown) => errorMessage(error).includes('is not registered');

const PAIRING_FAILURES: FailurePolicy = {
  translate: (error) =>
    isUnregisteredCloudError(error)
      ? new Refusal(409, UNCLAIMED)
      : new Refusal(502, errorMessage(error) || UNREACHABLE),
};

const DEVICE_FAILURES = answeredAs(502, UNREACHABLE, '[API] Dunmere request failed:');

const manageAccess = requirePermission('mobile-access.manage');

export const mobileRoutes = router([
  ['GET', '/pairing-code', manageAccess, failing(PAIRING_FAILURES, leavingAtFirstWait(currentPairingCode))],
  ['POST', '/rotate-code', manageAccess, failing(PAIRING_FAILURES, leavingAtFirstWait(rotatePairingCode))],
  ['GET', '/devices', manageAccess, failing(DEVICE_FAILURES, leavingAtFirstWait(getDevices))],
]);

async function getDevices() {
  return { devices: await listPairedDevices() };
}
