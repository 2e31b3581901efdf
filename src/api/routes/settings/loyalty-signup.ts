import { signupTableQr } from '../../../links/whatsapp/table-qr.ts';
import { getSignupSettings, saveSignupSettings } from '../../../shop/customers/signup/settings.ts';
import { countWelcomeBonusCatchUp, grantWelcomeBonusCatchUp } from '../../../shop/customers/welcome-bonus.ts';
import { requirePermission } from '../../http/permission-guards.ts';
import { bodyOf, userIdOf } from '../../http/request.ts';
import { router } from '../../http/router.ts';

const view = requirePermission('settings.view');
const manage = requirePermission('settings.manage');

export const loyaltySignupRoutes = router([
  ['GET', '/loyalty-signup', view, getSignupSettings],
  ['PUT', '/loyalty-signup', manage, (req) => saveSignupSettings(bodyOf(req))],
  ['GET', '/loyalty-signup/table-qr', view, signupTableQr],
  ['GET', '/loyalty/welcome-bonus/catch-up', view, () => ({ customers: countWelcomeBonusCatchUp() })],
  ['POST', '/loyalty/welcome-bonus/catch-up', manage, (req) => grantWelcomeBonusCatchUp(userIdOf(req))],
]);
