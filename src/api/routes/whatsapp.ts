import { getLastBroadcast, runBroadcast } from '../../links/whatsapp/automation/broadcast.ts';
import { runScheduledAutomationSweep } from '../../links/whatsapp/automation/sweep.ts';
import { addToBlocklist, listBlocklist, removeFromBlocklist } from '../../links/whatsapp/blocklist.ts';
import { retryMessage } from '../../links/whatsapp/follow-up.ts';
import { connectWithPairingCode, connectWithQr, disable, disconnect, enable } from '../../links/whatsapp/linking.ts';
import { listInbox, listMessages } from '../../links/whatsapp/message-lists.ts';
import { findMessage } from '../../links/whatsapp/messages.ts';
import { assertMaySendKind, automationConfigFor, saveAutomationConfigAs } from '../../links/whatsapp/report-rights.ts';
import { sendMessage } from '../../links/whatsapp/send.ts';
import type { SendFailure, WhatsAppSendRequest } from '../../links/whatsapp/send-request.ts';
import { isGroupFilterOn, saveGroupFilter } from '../../links/whatsapp/settings.ts';
import { getStatus } from '../../links/whatsapp/state.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { qrPrintDataUrl } from '../../platform/qr-code.ts';
import { ownValue, toNumber, toText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { WHATSAPP_PLACEHOLDERS } from '../../rules/whatsapp/placeholders.ts';
import { parseStorePhone } from '../../shop/customers/records.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { longRead } from '../http/long-read.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param, userIdOf, userOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { router } from '../http/router.ts';

const use = requirePermission('whatsapp.use');
const manage = requirePermission('whatsapp.manage');

const OK = { ok: true };

/** The status of a refusal by its reason. Every other reason is a 400. */
const SEND_STATUSES = { not_connected: 503, cooldown: 503 };
const RETRY_STATUSES = { ...SEND_STATUSES, offline_mode: 503, not_found: 404, not_failed: 409 };
const BROADCAST_STATUSES = { not_connected: 503, broadcast_running: 409, quiet_hours: 409 };

export const whatsappRoutes = router([
  ['GET', '/status', use, getPublicStatus],
  ['POST', '/settings', manage, (req) => ({ ...OK, filterGroups: saveGroupFilter(bodyOf(req).filterGroups) })],
  ['GET', '/qr', manage, getQr],
  ['GET', '/pairing-code', manage, getPairingCode],
  ['POST', '/enable', manage, (req) => enable(userIdOf(req))],
  ['POST', '/disable', manage, acknowledged(disable)],
  ['POST', '/connect', manage, leavingAtFirstWait(postConnect)],
  ['POST', '/disconnect', manage, acknowledged(disconnect)],
  ['POST', '/send', use, leavingAtFirstWait(postSend)],
  ['POST', '/messages/:messageId/retry', use, leavingAtFirstWait(postRetry)],
  ['GET', '/automation', use, getAutomation],
  ['PUT', '/automation', manage, (req) => ({ ...OK, config: saveAutomationConfigAs(userOf(req), bodyOf(req)) })],
  ['POST', '/automation/broadcast', manage, leavingAtFirstWait(postBroadcast)],
  ['POST', '/automation/run-sweep', manage, leavingAtFirstWait(postSweep)],
  ['GET', '/messages', use, getMessages],
  ['GET', '/inbox', manage, (req) => ({ messages: listInbox(req.query) })],
  ['POST', '/inbox/:messageId/reply', manage, leavingAtFirstWait(postReply)],
  ['GET', '/blocklist', manage, () => ({ blocklist: listBlocklist() })],
  ['POST', '/blocklist', manage, acknowledged(block)],
  ['DELETE', '/blocklist/:phone', manage, acknowledged(unblock)],
]);

function acknowledged(command: (req: ApiRequest) => void) {
  return (req: ApiRequest) => {
    command(req);
    return OK;
  };
}

/** Whoever has the QR text or the pairing code can link an account, so those need the right to manage. */
function getPublicStatus() {
  const { qr: _qr, pairingCode: _pairingCode, ...status } = getStatus();
  return { ...status, filterGroups: isGroupFilterOn() };
}

async function getQr() {
  const qr = getStatus().qr ?? refuse(404, 'no QR available', { reason: 'no_qr' });
  return { dataUrl: await qrPrintDataUrl(qr, { width: 320, margin: 1 }) };
}

function getPairingCode() {
  return { code: getStatus().pairingCode ?? refuse(404, 'no pairing code available', { reason: 'no_pairing_code' }) };
}

function postConnect(req: ApiRequest) {
  const { method, phone } = bodyOf(req);
  const signal = getHttpRequestSignal(req);
  if (method === 'qr') return connectWithQr(signal);
  if (method !== 'pairing_code') refuse(400, 'method must be "qr" or "pairing_code"', { reason: 'bad_connect_method' });
  if (!phone) refuse(400, 'phone required for pairing code', { reason: 'phone_required_pairing' });
  return connectWithPairingCode(readPhone(phone, 'Valid phone number required for pairing code'), signal);
}

function postSend(req: ApiRequest) {
  const fields = bodyOf(req);
  if (!fields.phone_e164) refuse(400, 'phone_e164 required', { reason: 'phone_required' });
  const message = {
    phoneE164: readPhone(fields.phone_e164),
    body: readText(fields.body),
    kind: toText(fields.kind || 'manual_reply'),
    billId: toNumber(fields.bill_id) || null,
  };
  assertMaySendKind(userOf(req), message.kind);
  return sendAsStaff(req, message);
}

function postReply(req: ApiRequest) {
  const body = readText(bodyOf(req).body);
  const inbound =
    findMessage(Number(param(req, 'messageId')), 'inbound') ??
    refuse(404, 'inbound message not found', { reason: 'inbound_not_found' });
  return sendAsStaff(req, { phoneE164: inbound.phone_e164, body, kind: 'manual_reply' });
}

async function sendAsStaff(req: ApiRequest, message: Omit<WhatsAppSendRequest, 'userId'>) {
  const result = await sendMessage({ ...message, ...senderOf(req) });
  return result.ok ? result : refuseWith(result, SEND_STATUSES);
}

async function postRetry(req: ApiRequest) {
  if (isOfflineMode()) {
    refuse(503, 'Offline mode is on. Turn it off in Settings to use WhatsApp.', { reason: 'offline_mode' });
  }
  const id = Number(param(req, 'messageId'));
  if (!Number.isInteger(id) || id < 1) refuse(400, 'messageId must be a positive integer', { reason: 'not_found' });
  const { kind } = findMessage(id, 'outbound') ?? refuse(404, 'Message not found.', { reason: 'not_found' });
  assertMaySendKind(userOf(req), kind);
  const result = await retryMessage(id, senderOf(req));
  return result.ok ? result : refuseWith(result, RETRY_STATUSES, { messageId: result.messageId });
}

function getAutomation(req: ApiRequest) {
  const config = automationConfigFor(userOf(req));
  return { config, placeholders: WHATSAPP_PLACEHOLDERS, lastBroadcast: getLastBroadcast() };
}

async function postBroadcast(req: ApiRequest) {
  const result = await runBroadcast(bodyOf(req), (filter) => longRead(req, 'reachableCustomers', filter));
  return result.ok ? result : refuseWith(result, BROADCAST_STATUSES);
}

async function postSweep() {
  return { ...OK, ...(await runScheduledAutomationSweep()) };
}

function getMessages(req: ApiRequest) {
  const { userId } = userOf(req);
  const messages = listMessages(req.query, {
    canReadInbox: hasPermission(userId, 'whatsapp.manage'),
    canViewReports: hasPermission(userId, 'reports.view'),
    canExportDailySales: hasPermission(userId, 'reports.daily-sales.export'),
  });
  return { messages };
}

function block(req: ApiRequest): void {
  const { phone_e164, reason } = bodyOf(req);
  addToBlocklist(readPhone(phone_e164), toText(reason ?? ''), userIdOf(req));
}

function unblock(req: ApiRequest): void {
  if (!removeFromBlocklist(param(req, 'phone')))
    refuse(404, 'phone not in blocklist', { reason: 'phone_not_in_blocklist' });
}

function senderOf(req: ApiRequest) {
  return { userId: userIdOf(req), signal: getHttpRequestSignal(req) };
}

function readPhone(value: unknown, message = 'Valid phone_e164 required'): string {
  return parseStorePhone(value)?.e164 ?? refuse(400, message, { reason: 'invalid_phone' });
}

function readText(body: unknown): string {
  return typeof body === 'string' && body ? body : refuse(400, 'body required', { reason: 'body_required' });
}

function refuseWith({ error, reason }: SendFailure, statuses: Record<string, number>, fields = {}): never {
  refuse(ownValue(statuses, reason) ?? 400, error, { reason, ...fields });
}
