import { fieldsOf, isList, isRecord, parseJson } from '../../../rules/fields.ts';
import { isUnder } from '../path-prefixes.ts';
import { canonicalSupportUrl } from './canonical-url.ts';

export const BAD_PATH = 'bad path';
const STAFF_CREDENTIALS = 'staff passwords and PINs stay with the café';

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];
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

const STAFF_CREDENTIAL_ROUTE = /\/(password|pin|login-pin|reset-password)$/;
const STAFF_CREDENTIAL_MEMBER = /pass|pin|secret|token|api_?key/i;
const CREDENTIAL_WORD = /(^|_)(password|passwd|pass|pins?|secret|tokens?|api_?key|private_key)(_|$)/i;

/** What lies deeper is not searched, and so is taken for a credential. */
const MAX_BODY_DEPTH = 20;

/** Why a support session may not make this request, or null when it may. The far side has no say in these rules. */
export function supportRequestRefusal(method: string, url: string, body: Buffer, contentType = ''): string | null {
  const path = canonicalSupportUrl(url)?.pathname;
  if (path === undefined) return BAD_PATH;
  const isWrite = !READING_METHODS.includes(method.toUpperCase());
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
  if (isWrite && isUnder(path, ['/api/support-snapshot'])) return 'only the owner changes this';
  if (isUnder(path, WHATSAPP_ACCOUNT_PATHS)) return 'the café’s WhatsApp account stays with the café';
  if (isWrite && isUnder(path, KEY_PATHS)) return 'keys, accounts and permissions stay with the owner';
  return isWrite && isUnder(path, STAFF_PATHS) && STAFF_CREDENTIAL_ROUTE.test(path) ? STAFF_CREDENTIALS : null;
}

function bodyRefusal(path: string, body: Buffer, contentType: string): string | null {
  const claimsJson = /json/i.test(contentType);
  const json = claimsJson && namesOnlyUtf8(contentType) ? parseJson(body.toString()) : undefined;
  if (isUnder(path, STAFF_PATHS)) {
    if (json === undefined) return 'staff changes must be JSON';
    const members = Object.entries(fieldsOf(json));
    if (members.some(([name, value]) => STAFF_CREDENTIAL_MEMBER.test(name) && isFilled(value)))
      return STAFF_CREDENTIALS;
  }
  if (claimsJson && json === undefined) return 'malformed JSON';
  return setsCredential(json, 0) ? 'passwords, PINs and keys stay with the café' : null;
}

/** The API decodes a body by the charset that it names. In any other, it would read what was never judged here. */
function namesOnlyUtf8(contentType: string): boolean {
  const charsets = contentType.split(';').filter((parameter) => /charset/i.test(parameter));
  return charsets.every((parameter) => /^\s*charset\s*=\s*("?)utf-?8\1\s*$/i.test(parameter));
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
