/** IPP messages in the encoding of RFC 8010, as far as the local print service needs them. */

const TAG_OPERATION_ATTRIBUTES = 0x01;
const TAG_JOB_ATTRIBUTES = 0x02;
const TAG_END_OF_ATTRIBUTES = 0x03;
const TAG_PRINTER_ATTRIBUTES = 0x04;
/**
 * Smaller tags open or end a group; from here on a tag gives the type of a value.
 */
const FIRST_VALUE_TAG = 0x10;
/**
 * Two bytes of version, two of operation or status, and four of request id.
 */
const HEADER_BYTES = 8;

export const VALUE_TAG = {
  integer: 0x21,
  boolean: 0x22,
  enum: 0x23,
  textWithLanguage: 0x35,
  nameWithLanguage: 0x36,
  textWithoutLanguage: 0x41,
  nameWithoutLanguage: 0x42,
  keyword: 0x44,
  uri: 0x45,
  charset: 0x47,
  naturalLanguage: 0x48,
  mimeMediaType: 0x49,
} as const;

export type IppValue = string | number | boolean;
export type IppGroup = Map<string, IppValue[]>;

export interface IppAttribute {
  tag: number;
  name: string;
  values: readonly IppValue[];
}

export interface IppResponse {
  statusCode: number;
  operationAttributes: IppGroup;
  /** One for each printer or job, in the order of the answer. */
  groups: IppGroup[];
}

/**
 * IPP wants these two first among the operation attributes, in this order, so they go before the
 * caller's.
 */
const PREAMBLE: readonly IppAttribute[] = [
  { tag: VALUE_TAG.charset, name: 'attributes-charset', values: ['utf-8'] },
  { tag: VALUE_TAG.naturalLanguage, name: 'attributes-natural-language', values: ['en'] },
];

let lastRequestId = 0;

const isNumberTag = (tag: number) => tag === VALUE_TAG.integer || tag === VALUE_TAG.enum;

export function buildIppRequest(operation: number, attributes: readonly IppAttribute[], document?: Uint8Array): Buffer {
  // The shift keeps the counter within 32 bits; `writeUInt32BE` throws on a larger number.
  lastRequestId = (lastRequestId + 1) >>> 0;
  // Version 2.0, six bytes filled in below, and the tag that opens the operation group. No other
  // group is opened, so all attributes of the call belong to this one.
  const header = Buffer.from([2, 0, 0, 0, 0, 0, 0, 0, TAG_OPERATION_ATTRIBUTES]);
  header.writeUInt16BE(operation, 2);
  header.writeUInt32BE(lastRequestId, 4);
  // Each value becomes an entry of tag, name and value. Only the first carries the name, so two
  // values give a named entry and one with an empty name; an attribute without values writes
  // nothing.
  const entries = [...PREAMBLE, ...attributes].flatMap(({ tag, name, values }) =>
    values.flatMap((value, index) => [
      Buffer.of(tag),
      withLength(Buffer.from(index === 0 ? name : '')),
      withLength(encodeValue(tag, value)),
    ]),
  );
  return Buffer.concat([header, ...entries, Buffer.of(TAG_END_OF_ATTRIBUTES), document ?? Buffer.of()]);
}

function encodeValue(tag: number, value: IppValue): Buffer {
  if (tag === VALUE_TAG.boolean) return Buffer.of(value ? 1 : 0);
  if (!isNumberTag(tag)) return Buffer.from(String(value));
  const bytes = Buffer.alloc(4);
  bytes.writeInt32BE(Number(value));
  return bytes;
}

function withLength(bytes: Buffer): Buffer {
  // High byte first, so 300 bytes are announced as 1 and 44. Two bytes hold at most 65535, which
  // names and values must not exceed.
  return Buffer.concat([Buffer.of(bytes.length >> 8, bytes.length & 0xff), bytes]);
}

export function parseIppResponse(message: Buffer): IppResponse {
  if (message.length < HEADER_BYTES) throw new Error('Truncated IPP response header');
  const response: IppResponse = { statusCode: message.readUInt16BE(2), operationAttributes: new Map(), groups: [] };
  // Values that come before any group tag land in the operation attributes.
  let group = response.operationAttributes;
  let name = '';
  let at = HEADER_BYTES;
  // Checks the bounds before it moves `at`, so a false length throws instead of giving a short
  // value. The result is a view of the message, not a copy.
  const take = (length: number, part: string) => {
    if (at + length > message.length) throw new Error(`Truncated IPP attribute ${part}`);
    at += length;
    return message.subarray(at - length, at);
  };

  // Also stops when the bytes run out between two entries, so a missing end tag is no error.
  // Whatever follows the end tag is ignored.
  for (let tag = message[at++]; tag !== undefined && tag !== TAG_END_OF_ATTRIBUTES; tag = message[at++]) {
    if (tag < FIRST_VALUE_TAG) {
      // A new map for each tag keeps two printers apart. Groups of other kinds are read into a map
      // that is not kept, so their values cannot slip into the printer before them.
      group = tag === TAG_OPERATION_ATTRIBUTES ? response.operationAttributes : new Map();
      if (tag === TAG_JOB_ATTRIBUTES || tag === TAG_PRINTER_ATTRIBUTES) response.groups.push(group);
      // Keeps a nameless entry from continuing an attribute of the previous group.
      name = '';
    } else {
      // An entry without a name is a further value of the one before it.
      name = take(take(2, 'name length').readUInt16BE(), 'name').toString() || name;
      const value = decodeValue(tag, take(take(2, 'name').readUInt16BE(), 'value'));
      group.set(name, [...(group.get(name) ?? []), value]);
    }
  }
  return response;
}

function decodeValue(tag: number, bytes: Buffer): IppValue {
  if (isNumberTag(tag)) return bytes.length >= 4 ? bytes.readInt32BE() : 0;
  if (tag === VALUE_TAG.boolean) return Boolean(bytes[0]);
  const hasLanguage = tag === VALUE_TAG.textWithLanguage || tag === VALUE_TAG.nameWithLanguage;
  // If the language part is malformed, the whole value is read as text. Types without a case of
  // their own are also returned as text.
  return ((hasLanguage && textAfterLanguage(bytes)) || bytes).toString();
}

function textAfterLanguage(bytes: Buffer): Buffer | undefined {
  if (bytes.length < 4) return undefined;
  // The value holds a language length, the language, a text length and the text. For "en" and
  // "Till" the text starts at 2 + 4 = 6, its length is read at 4, and it ends at 10.
  const start = bytes.readUInt16BE() + 4;
  // Must come before the next read, which takes the two bytes just before `start`.
  if (start > bytes.length) return undefined;
  const end = start + bytes.readUInt16BE(start - 2);
  return end <= bytes.length ? bytes.subarray(start, end) : undefined;
}
