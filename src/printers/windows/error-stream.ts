/** PowerShell serialises a redirected error stream as XML (CLIXML). */

const XML_ENTITIES: Readonly<Record<string, string>> = {
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&apos;': "'",
  '&amp;': '&',
};

/** The errors as plain text, without the shell's echo of their source. If there are none, the text around the XML. */
export function sanitizePowerShellStderr(stderr = ''): string {
  const text = stderr.trim();
  if (!text.includes('#< CLIXML') && !text.includes('<Objs')) return text;
  const errors = [...text.matchAll(/<S S="Error">(.*?)<\/S>/gs)]
    .map(([, error = '']) => withoutEntities(withoutEscapes(error)).trim())
    .filter((error) => error && !error.startsWith('At line:') && !error.startsWith('+ '));
  if (errors.length > 0) return errors.join('\n');
  return withoutEscapes(text.replace(/#<\s*CLIXML[\r\n]*/gi, '').replace(/<Objs.*?<\/Objs>/gs, '')).trim();
}

function withoutEscapes(text: string): string {
  return text
    .replaceAll('_x000D__x000A_', '\n')
    .replace(/_x([0-9A-Fa-f]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

function withoutEntities(text: string): string {
  return text.replace(/&\w+;/g, (entity) => XML_ENTITIES[entity] ?? entity);
}
