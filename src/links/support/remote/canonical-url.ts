import { withoutTrailingSlashes } from '../../../rules/allowed-urls.ts';

const MAX_URL_LENGTH = 4096;
const PLACEHOLDER_ORIGIN = 'http://support.invalid';

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is being refused
const BACKSLASH_OR_CONTROL = /[\\\x00-\x1f\x7f]/;
const HIDDEN_STRUCTURE = /%(2f|5c|2e|00)|\/\//i;
const DOT_SEGMENT = /\/\.\.?(\/|$)/;

interface CanonicalUrl {
  /** What the refusal rules check: decoded, in lower case, without trailing slashes. */
  readonly pathname: string;
  /** What is replayed. */
  readonly forward: string;
}

/** Null for every URL that the refusal rules and the router could read differently. */
export function canonicalSupportUrl(url: unknown): CanonicalUrl | null {
  if (typeof url !== 'string' || !url.startsWith('/') || url.length > MAX_URL_LENGTH) return null;
  if (BACKSLASH_OR_CONTROL.test(url) || /[#\s]/.test(url)) return null;
  const [rawPath = ''] = url.split('?');
  if (HIDDEN_STRUCTURE.test(rawPath)) return null;
  try {
    const path = decodeURIComponent(rawPath);
    if (DOT_SEGMENT.test(path) || BACKSLASH_OR_CONTROL.test(path)) return null;
    const parsed = new URL(url, PLACEHOLDER_ORIGIN);
    if (parsed.origin !== PLACEHOLDER_ORIGIN || parsed.pathname !== rawPath) return null;
    return { pathname: withoutTrailingSlashes(path.toLowerCase()) || '/', forward: parsed.pathname + parsed.search };
  } catch {
    return null;
  }
}
