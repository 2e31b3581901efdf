/**
 * The headers and body that the remote side sends. The refusal rules and the API must read the same body, so nothing is
 * passed on that could change how a body is decoded.
 */
import { type Fields, fieldsOf, toText } from '../../../rules/fields.ts';

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];

const ALLOWED_HEADERS = [
  'accept',
  'accept-language',
  'cache-control',
  'idempotency-key',
  'if-modified-since',
  'if-none-match',
  'if-range',
  'last-event-id',
  'range',
  'user-agent',
  'x-operation-id',
];

export interface RequestContent {
  readonly headers: Readonly<Record<string, string>>;
  /** Empty for a read request, whose body the rules do not check. */
  readonly body: Buffer;
}

export function isWriteMethod(method: string): boolean {
  return !READING_METHODS.includes(method.toUpperCase());
}

/** The content that is both checked and replayed. The API reads JSON as UTF-8, and leaves any other body unread. */
export function requestContentOf(method: string, frame: Fields): RequestContent {
  const sent = textHeadersOf(frame.headers);
  const headers = Object.fromEntries([...sent].filter(([name]) => ALLOWED_HEADERS.includes(name)));
  const bytes = Buffer.from(isWriteMethod(method) ? toText(frame.b64 || '') : '', 'base64');
  if (bytes.length === 0) return { headers, body: bytes };

  const isJson = /json/i.test(sent.get('content-type') ?? '');
  const contentType = isJson ? 'application/json; charset=utf-8' : 'application/octet-stream';
  // JSON is encoded again, because two decoders may read invalid UTF-8 differently.
  return { headers: { ...headers, 'content-type': contentType }, body: isJson ? Buffer.from(bytes.toString()) : bytes };
}

function textHeadersOf(given: unknown): Map<string, string> {
  const headers = new Map<string, string>();
  for (const [name, value] of Object.entries(fieldsOf(given))) {
    if (typeof value === 'string') headers.set(name.toLowerCase(), value);
  }
  return headers;
}
