import { fieldsOf, isList, isRecord, parseJson } from '../../../rules/fields.ts';
import { isNestedTooDeeply } from '../../../rules/json-nesting.ts';
import { changesZDelivery } from '../../whatsapp/report-rights.ts';
import { isUnder } from '../path-prefixes.ts';
import { canonicalSupportUrl } from './canonical-url.ts';
import { isWriteMethod } from './request-content.ts';

export const BAD_PATH = 'bad path';
const STAFF_CREDENTIALS = 'staff passwords and PINs stay with the café';
const CREDENTIALS = 'passwords, PINs and keys stay with the café';
const OWNERS_SWITCH = 'only the owner changes this';

const SUPPORT_AUTH_READS = ['/api/auth/me', '/api/auth/setup/status'];
const DATABASE_PATHS = ['/api/db', '/api/db-tools', '/api/database'];
const WHATSAPP_ACCOUNT_PATHS = ['qr', 'pairing-code', 'connect', 'send'].map((segment) => `/api/whatsapp/${segment}`);
const STAFF_PATHS = ['/api/staff', '/api/users'];
const KEY_PATHS = [
  '/api/wallet-card',
  '/api/telegram/token',
  '/api/settings/cloud',
  '/api/settings/google-drive',
  '/api/settings/customer-display/tokens',
  '/api/authorization',
];
/** These decide what leaves the café and for whom, and would go on doing so after the session has ended. */
const OWNERS_SWITCH_PATHS = [
  '/api/support-snapshot',
  '/api/settings/product-analytics',
  '/api/settings/telemetry_enabled',
  '/api/settings/diagnostics_consent',
  '/api/settings/diagnostics_transmission_enabled',
  '/api/telegram/bind-group',
];
/** One more such switch, the delivery of the Z report, is saved here together with settings that support may change. */
const WHATSAPP_AUTOMATION_PATH = '/api/whatsapp/automation';

const STAFF_CREDENTIAL_ROUTE = /\/(password|pin|login-pin|reset-password)$/;
const STAFF_CREDENTIAL_MEMBER = /pass|pin|secret|token|api_?key/i;
const CREDENTIAL_WORD = /(^|_)(password|passwd|pass|pins?|secret|tokens?|api_?key|private_key)(_|$)/i;

/** A body nested deeper than this is not searched, and is treated as if it held a credential. */
const MAX_BODY_DEPTH = 20;

/** Why a support session may not make this request, or null when it may. The remote side cannot change these rules. */
export function supportRequestRefusal(method: string, url: string, body: Buffer, contentType = ''): string | null {
  const path = canonicalSupportUrl(url)?.pathname;
  if (path === undefined) return BAD_PATH;
  const isWrite = isWriteMethod(method);
  if (!path.startsWith('/api')) {
    if (isWrite) return 'only pages can be opened';
    return isUnder(path, ['/downloads']) ? 'downloads stay in the café' : null;
  }
  return pathRefusal(path, isWrite) ?? (isWrite && body.length > 0 ? bodyRefusal(path, body, contentType) : null);
}

function pathRefusal(path: string, isWrite: boolean): string | null {
  if (isUnder(path, ['/api/auth']) && (isWrite || !SUPPORT_AUTH_READS.includes(path))) {
    return 'sign-in is not available to support';
  }
  if (isUnder(path, DATABASE_PATHS)) return 'the database is not available to support';
  if (isUnder(path, ['/api/support-remote']) && path !== `/api/support-remote/${isWrite ? 'end' : 'status'}`) {
    return 'only the owner changes remote access';
  }
  if (isWrite && isUnder(path, OWNERS_SWITCH_PATHS)) return OWNERS_SWITCH;
  if (isUnder(path, WHATSAPP_ACCOUNT_PATHS)) return 'the café’s WhatsApp account stays with the café';
  if (isWrite && isUnder(path, KEY_PATHS)) return 'keys, accounts and permissions stay with the owner';
  return isWrite && isUnder(path, STAFF_PATHS) && STAFF_CREDENTIAL_ROUTE.test(path) ? STAFF_CREDENTIALS : null;
}

function bodyRefusal(path: string, body: Buffer, contentType: string): string | null {
  const claimsJson = /json/i.test(contentType);
  const text = claimsJson ? body.toString() : '';
  if (isNestedTooDeeply(text)) return CREDENTIALS;
  const json = parseJson(text);
  if (isUnder(path, STAFF_PATHS)) {
    if (json === undefined) return 'staff changes must be JSON';
    const members = Object.entries(fieldsOf(json));
    if (members.some(([name, value]) => STAFF_CREDENTIAL_MEMBER.test(name) && isFilled(value)))
      return STAFF_CREDENTIALS;
  }
  if (claimsJson && json === undefined) return 'malformed JSON';
  if (setsCredential(json, 0)) return CREDENTIALS;
  return path === WHATSAPP_AUTOMATION_PATH && changesZDelivery(fieldsOf(json)) ? OWNERS_SWITCH : null;
}

function setsCredential(value: unknown, depth: number): boolean {
  if (depth > MAX_BODY_DEPTH) return true;
  if (isList(value)) return value.some((element) => setsCredential(element, depth + 1));
  if (!isRecord(value)) return false;
  if ([value.key, value.name].some(isCredentialName) && isFilled(value.value)) return true;
  return Object.entries(value).some(
    ([name, member]) => (isCredentialName(name) && isFilled(member)) || setsCredential(member, depth + 1),
  );
}

function isCredentialName(name: unknown): boolean {
  return typeof name === 'string' && CREDENTIAL_WORD.test(name.replace(/([a-z0-9])([A-Z])/g, '$1_$2'));
}

function isFilled(value: unknown): boolean {
  return value !== '' && value !== null && value !== undefined;
}
