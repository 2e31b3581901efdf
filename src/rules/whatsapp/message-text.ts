/** Fits what staff have typed into a WhatsApp report. */

/** In UTF-16 code units. */
export const MAX_BODY_CHARS = 4096;

const ELLIPSIS = '...';

/** Cuts to at most `maxUnits` code units, the dots included, and never between the halves of a surrogate pair. */
export function truncateUtf16Safe(value: string, maxUnits: number): string {
  if (maxUnits <= 0) return '';
  if (value.length <= maxUnits) return value;
  const ending = maxUnits > ELLIPSIS.length ? ELLIPSIS : '';
  const kept = value.slice(0, maxUnits - ending.length).replace(/[\uD800-\uDBFF]$/, '');
  return kept.trimEnd() + ending;
}

/** A message with an insecure or shortened link is refused. A link typed in a name must not block the whole report. */
export function stripLinkSchemes(value: string): string {
  return value.replace(/\b(?:https?:\/\/)+/gi, '');
}
