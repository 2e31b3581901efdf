import { getTicketStatus } from '../../links/support/tickets/outbox.ts';
import { applicationFacts } from '../../links/support/tickets/payload.ts';
import { buildSystemDiagnostics, supportProfile } from '../../links/support/tickets/profile.ts';
import { queueSupportTicket } from '../../links/support/tickets/sender.ts';
import { readTicket } from '../../links/support/tickets/submission.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { Answer } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { rateLimit } from '../http/rate-limits.ts';
import { type ApiRequest, bodyOf, param } from '../http/request.ts';
import { router } from '../http/router.ts';

const mayUseSupport = requirePermission('support.use');

const preLoginLimit = (max: number) =>
  rateLimit({
    windowMs: 15 * MINUTE_MS,
    max,
    message: 'Too many requests. Please try again later.',
    bypassPrivateIp: false,
  });

/** `requireAuth` sets no user on the pre-login routes, even when a token is sent. */
export const supportTicketRoutes = router([
  ['GET', '/pre-login/profile', preLoginLimit(30), getProfile],
  ['GET', '/pre-login/:clientTicketId/status', preLoginLimit(60), statusHandler],
  ['POST', '/pre-login', preLoginLimit(5), submitTicketHandler],
  ['GET', '/profile', mayUseSupport, getProfile],
  ['GET', '/diagnostics-preview', mayUseSupport, (req) => buildSystemDiagnostics(req.user, req.query.category)],
  ['GET', '/:clientTicketId/status', mayUseSupport, statusHandler],
  ['POST', '/', mayUseSupport, submitTicketHandler],
]);

function getProfile(req: ApiRequest) {
  return { ...supportProfile(req.user), ...applicationFacts() };
}

function statusHandler(req: ApiRequest) {
  return getTicketStatus(param(req, 'clientTicketId'));
}

function submitTicketHandler(req: ApiRequest) {
  return new Answer(202, {
    ...queueSupportTicket(readTicket(bodyOf(req), req.user)),
    status: 'queued',
    message: 'Your request is queued and will be sent to support when the register is online.',
  });
}
