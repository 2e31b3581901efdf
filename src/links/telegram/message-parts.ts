/** In UTF-16 code units, and safely under the Bot API's own limit. */
const MESSAGE_LIMIT = 4000;

/** Breaks at line feeds wherever it can, and never inside a surrogate pair. The empty text gives one empty part. */
export function splitTelegramText(text: string, limit = MESSAGE_LIMIT): string[] {
  const parts: string[] = [];
  let current = '';
  for (let line of text.split('\n')) {
    while (line.length > limit) {
      if (current) parts.push(current);
      current = '';
      const cut = limit > 1 && (line.codePointAt(limit - 1) ?? 0) > 0xffff ? limit - 1 : limit;
      parts.push(line.slice(0, cut));
      line = line.slice(cut);
    }
    const joined = current ? `${current}\n${line}` : line;
    if (joined.length > limit) parts.push(current);
    current = joined.length > limit ? line : joined;
  }
  return current || parts.length === 0 ? [...parts, current] : parts;
}
