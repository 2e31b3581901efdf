/** Far beyond any real request, and far short of what overflows the stack when a body is hashed, stored or relayed. */
const MAX_DEPTH = 256;

/** Asked before JSON from outside is parsed, because parsing millions of brackets takes seconds and gigabytes. */
export function isNestedTooDeeply(json: string): boolean {
  let depth = 0;
  let isInText = false;
  for (let at = 0; at < json.length && depth <= MAX_DEPTH; at++) {
    const character = json[at];
    if (character === '"') isInText = !isInText;
    else if (character === '\\') at++;
    else if (isInText) continue;
    else if (character === '[' || character === '{') depth++;
    else if (character === ']' || character === '}') depth--;
  }
  return depth > MAX_DEPTH;
}
