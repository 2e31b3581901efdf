/** A product's picture is stored in its row, as a small Base64 data URI. */
import { sqlValue } from '../../../db/sql.ts';
import { sha256Hex } from '../../../platform/digest.ts';
import { Refusal } from '../../../rules/refusal.ts';
import type { Reject } from '../field-rules.ts';

const MAX_IMAGE_URL_LENGTH = 50_000;
const IMAGE_HEAD = /^data:(image\/(?:webp|png|jpeg|jpg));base64,/;

/** The column's value; undefined when the field was not sent. */
export function validateImageUrl(value: unknown, reject: Reject): string | null | undefined {
  if (value === undefined || value === null) return value;
  if (typeof value !== 'string') reject('image_url must be a string or null');
  if (!value.startsWith('data:image/')) reject('image_url must be a Base64 data URI');
  if (!IMAGE_HEAD.test(value)) reject('Invalid image format. Supported: webp, png, jpeg');
  if (value.length > MAX_IMAGE_URL_LENGTH) reject('Image too large (max 50,000 characters)');
  return value.trim();
}

/** A stored address, as older data may hold, counts as no image: it is never followed. */
export function getProductImage(productId: string): { mediaType: string; bytes: Buffer; digest: string } {
  const stored =
    sqlValue<string | null>('SELECT image_url FROM products WHERE id = ? AND deleted_at IS NULL').get(productId) ?? '';
  const [head = '', mediaType] = IMAGE_HEAD.exec(stored) ?? [];
  const payload = stored.slice(head.length);
  const bytes = Buffer.from(payload, 'base64');
  if (!mediaType || !/^.+$/.test(payload) || bytes.length === 0) throw new Refusal(404, 'No image');
  return { mediaType, bytes, digest: sha256Hex(payload) };
}
