import { retryFailedTelegramMessages } from '../../links/telegram/sender.ts';
import {
  bindTelegramGroup,
  clearBotToken,
  getTelegramStatus,
  saveBotToken,
  sendTelegramTestMessage,
  updateTelegramSettings,
} from '../../links/telegram/setup.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { bodyOf } from '../http/request.ts';
import { router } from '../http/router.ts';

const manage = requirePermission('telegram.manage');

export const telegramRoutes = router(
  [
    ['GET', '/status', manage, getTelegramStatus],
    ['PUT', '/token', manage, (req) => saveBotToken(bodyOf(req).token)],
    ['DELETE', '/token', manage, clearBotToken],
    ['PUT', '/settings', manage, (req) => updateTelegramSettings(bodyOf(req))],
    ['POST', '/bind-group', manage, leavingAtFirstWait(bindTelegramGroup)],
    ['POST', '/test', manage, leavingAtFirstWait(() => sendTelegramTestMessage().then(() => ({ ok: true })))],
    ['POST', '/retry', manage, () => ({ requeued: retryFailedTelegramMessages(), status: getTelegramStatus() })],
  ],
  { failures: { logAs: '[API] Telegram internal error:' } },
);
