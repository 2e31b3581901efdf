import {
  connectWalletCard,
  disconnectWalletCard,
  getWalletCardStatus,
  syncWalletCardsNow,
} from '../../links/wallet-card/connection.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { bodyOf } from '../http/request.ts';
import { router } from '../http/router.ts';

const manage = requirePermission('settings.manage');

export const walletCardRoutes = router([
  ['GET', '/', requirePermission('settings.view'), getWalletCardStatus],
  ['PUT', '/', manage, leavingAtFirstWait((req) => connectWalletCard(bodyOf(req)))],
  ['POST', '/sync', manage, syncWalletCardsNow],
  ['DELETE', '/', manage, disconnectWalletCard],
]);
