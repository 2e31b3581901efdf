const segmenter = typeof Intl.Segmenter === 'function' ? new Intl.Segmenter('und', { granularity: 'grapheme' }) : null;
const PIECE_LENGTH = 256;

const ZERO_WIDTH_JOINER = '\u200D';
const VIRAMAS = ['\u094D', '\u09CD'];
const MARK = /\p{M}/u;
/** Marks (variation selectors and viramas among them), the two joiners and Thai SARA AM. */
const ALWAYS_JOINS = /\p{M}|\u200C|\u200D|\u0E33/u;
const REGIONAL_INDICATOR = /\p{Regional_Indicator}/u;
const TRAILING_REGIONAL_INDICATORS = /\p{Regional_Indicator}*$/u;
const EMOJI_MODIFIER = /\p{Emoji_Modifier}/u;
const ENDS_IN_PICTOGRAPH = /\p{Extended_Pictographic}$/u;

/** The grapheme clusters of a value's text, in order. */
export function graphemeSegments(value: unknown): string[] {
  const text = String(value ?? '');
  return segmenter ? segmentInPieces(segmenter, text) : fallbackGraphemeSegments(text);
}

/** The segmenter copies its whole input for every cluster, so a long text given at once would take minutes. */
function segmentInPieces(clustering: Intl.Segmenter, text: string): string[] {
  const clusters: string[] = [];
  for (let at = 0, size = PIECE_LENGTH; at < text.length; ) {
    const start = at;
    // A cluster that ends within one code point of the piece's end may go on in the rest of the text.
    const lastSureEnd = start + size < text.length ? start + size - 2 : text.length;
    for (const { segment } of clustering.segment(text.slice(start, start + size))) {
      if (at + segment.length > lastSureEnd || at - start >= PIECE_LENGTH) break;
      clusters.push(segment);
      at += segment.length;
    }
    size = at === start ? size * 2 : PIECE_LENGTH;
  }
  return clusters;
}

function continuesCluster(cluster: string, character: string): boolean {
  if (ALWAYS_JOINS.test(character) || cluster.endsWith(ZERO_WIDTH_JOINER)) return true;
  if (REGIONAL_INDICATOR.test(character)) {
    return [...(TRAILING_REGIONAL_INDICATORS.exec(cluster)?.[0] ?? '')].length % 2 === 1;
  }
  return EMOJI_MODIFIER.test(character) && ENDS_IN_PICTOGRAPH.test(cluster);
}

/**
 * For the screens' older browsers, which have no segmenter. A virama takes the next code point into its cluster.
 * Exported for tests.
 */
export function fallbackGraphemeSegments(text: string): string[] {
  const clusters: string[] = [];
  let cluster = '';
  let pendingConjunct = false;
  for (const character of text) {
    if (cluster && !pendingConjunct && !continuesCluster(cluster, character)) {
      clusters.push(cluster);
      cluster = '';
    }
    cluster += character;
    const carriesConjunct = character === ZERO_WIDTH_JOINER || MARK.test(character);
    pendingConjunct = VIRAMAS.includes(character) || (pendingConjunct && carriesConjunct);
  }
  return cluster ? [...clusters, cluster] : clusters;
}
