/*
 * Takes in diagnostic events and failure captures from clients, and shows or clears what is stored
 * locally. Incoming reports are answered with 202. Reading back needs support.use, clearing needs
 * settings.manage, and the capture route relies on the write limiter without naming a permission.
 */
import { randomUUID } from 'node:crypto';
import { buildSystemDiagnostics } from '../../links/support/tickets/profile.ts';
import { isAllowedPrivateIp } from '../../platform/ip-addresses.ts';
import { buildDiagnosticEvent, readClientCapture } from '../../rules/diagnostics/client-requests.ts';
import { captureOperationFailure, reportDiagnostic } from '../../shop/diagnostics/capture.ts';
import { listDiagnosticDeliveryHealth } from '../../shop/diagnostics/delivery.ts';
import { clearLocalDiagnostics, listLocalDiagnostics, listRecentFailures } from '../../shop/diagnostics/local-log.ts';
import { Answer } from '../http/answer.ts';
import { clientAddress } from '../http/client-address.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, queryText, userOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { router } from '../http/router.ts';

const mayUseSupport = requirePermission('support.use');
/**
 * Requests whose client address passes isAllowedPrivateIp skip this limit, so the 30 applies to
 * the others.
 */
const diagnosticsWriteRateLimit = requestLimit({ limit: 30, skip: (req) => isAllowedPrivateIp(clientAddress(req)) });

export const diagnosticsRoutes = router([
  ['POST', '/event', mayUseSupport, diagnosticsWriteRateLimit, postEvent],
  ['POST', '/capture', diagnosticsWriteRateLimit, postCapture],
  ['GET', '/health', mayUseSupport, listDiagnosticDeliveryHealth],
  ['GET', '/recent', mayUseSupport, (req) => ({ failures: listLocalDiagnostics(limitOf(req)) })],
  ['DELETE', '/recent', requirePermission('settings.manage'), () => ({ removed: clearLocalDiagnostics() })],
  ['GET', '/support-bundle', mayUseSupport, getSupportBundle],
]);

function postEvent(req: ApiRequest) {
  // The id and the time are made here and passed beside the body, not taken from it.
  reportDiagnostic(buildDiagnosticEvent(bodyOf(req), randomUUID(), new Date().toISOString()));
  return new Answer(202, { queued: true });
}

function postCapture(req: ApiRequest) {
  const failure = readClientCapture(bodyOf(req));
  captureOperationFailure(failure);
  // Splits off the capture point and the facts, so the answer repeats only the remaining fields.
  const { capture_point, facts, ...fields } = failure;
  return new Answer(202, { captured: true, ...fields });
}

function getSupportBundle(req: ApiRequest) {
  const system = buildSystemDiagnostics(userOf(req), queryText(req, 'category'));
  return { bundle: { system, recent_failures: listRecentFailures(limitOf(req)) } };
}

function limitOf(req: ApiRequest): number {
  // The lists get whatever Number makes of the text: 20 for "20", NaN for "abc".
  return Number(queryText(req, 'limit'));
}
