import { requestEmailVerification, updateEmailPreferences } from '../../../links/cloud/account.ts';
import {
  describeVerificationFailure,
  publicEmailPreferences,
  readCloudAccount,
  readDeletionProgress,
} from '../../../links/cloud/account-view.ts';
import { cancelDeletionRequest, DELETION_CONFIRMATION, deleteCloudData } from '../../../links/cloud/deletion.ts';
import { testConnection } from '../../../links/cloud/registration.ts';
import { stopAllCloudServices } from '../../../links/cloud/service.ts';
import { isCloudAccountAvailable } from '../../../links/cloud/settings.ts';
import { CLOUD_SERVICES_UNAVAILABLE, changeCloudSettings } from '../../../links/cloud/settings-change.ts';
import { getCloudStatus } from '../../../links/cloud/status.ts';
import { refuse } from '../../../rules/refusal.ts';
import { answeredAs } from '../../http/answered-as.ts';
import { leavingAtFirstWait } from '../../http/database-admission.ts';
import { requireMasterPin } from '../../http/master-pin-guard.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { bodyOf, userOf } from '../../http/request.ts';
import { getHttpRequestSignal as signalOf } from '../../http/request-tracking.ts';
import { failing, type Guard, router } from '../../http/router.ts';

const CLOUD_ACCOUNT_UNAVAILABLE_ERROR =
  'Cloud account services are unavailable while Cloud services are stopped or unregistered';

const manageLink = requirePermission('cloud.manage');
const manageAccount = requirePermission('cloud.account.manage');

const requireAccount: Guard = (_req, _res, next) => {
  if (!isCloudAccountAvailable()) refuse(409, CLOUD_ACCOUNT_UNAVAILABLE_ERROR);
  next();
};

const putCloud = failing(answeredAs(400, 'Invalid cloud settings', '[API] Cloud settings update failed:'), (req) =>
  changeCloudSettings(bodyOf(req), userOf(req).role),
);

const postTest = failing(
  answeredAs(502, 'Cloud test failed', '[API] Cloud test failed:'),
  leavingAtFirstWait((req) => testConnection(signalOf(req))),
);

const getAccount = failing(
  answeredAs(502, 'Could not load cloud account status'),
  leavingAtFirstWait((req) => readCloudAccount(signalOf(req))),
);

const putPreferences = failing(
  answeredAs(502, 'Could not update email preferences'),
  leavingAtFirstWait((req) => {
    const { product_updates, marketing } = bodyOf(req);
    return updateEmailPreferences({ product_updates, marketing }, signalOf(req)).then(publicEmailPreferences);
  }),
);

const postVerification = failing(
  answeredAs(502, describeVerificationFailure, '[Cloud] Verification email request failed:'),
  leavingAtFirstWait((req) =>
    requestEmailVerification({ source: 'settings' }, { signal: signalOf(req) }).then(publicEmailPreferences),
  ),
);

const getDeletionStatus = failing(
  answeredAs(502, 'Could not refresh cloud deletion status'),
  leavingAtFirstWait((req) => readDeletionProgress(signalOf(req))),
);

const postDeletion = failing(
  answeredAs(502, 'Cloud data deletion failed'),
  leavingAtFirstWait((req) => {
    if (bodyOf(req).confirmation !== DELETION_CONFIRMATION) refuse(400, 'Type DELETE CLOUD DATA to confirm');
    return deleteCloudData(signalOf(req));
  }),
);

const postCancellation = failing(
  answeredAs(502, 'Could not cancel deletion request'),
  leavingAtFirstWait((req) => cancelDeletionRequest(signalOf(req))),
);

export const cloudSettingsRoutes = router([
  ['GET', '/cloud', manageLink, () => getCloudStatus()],
  ['PUT', '/cloud', manageLink, putCloud],
  ['POST', '/cloud/register', manageLink, () => refuse(409, CLOUD_SERVICES_UNAVAILABLE)],
  ['POST', '/cloud/test', manageLink, postTest],
  ['GET', '/cloud/account', manageAccount, getAccount],
  ['PUT', '/cloud/account/preferences', manageAccount, requireAccount, putPreferences],
  ['POST', '/cloud/account/verification', manageAccount, requireAccount, postVerification],
  ['GET', '/cloud/delete-data/status', manageAccount, getDeletionStatus],
  ['POST', '/cloud/stop-all', manageAccount, leavingAtFirstWait((req) => stopAllCloudServices(signalOf(req)))],
  ['POST', '/cloud/delete-data', manageAccount, requireMasterPin, postDeletion],
  ['POST', '/cloud/delete-data/cancel', manageAccount, requireMasterPin, postCancellation],
]);
