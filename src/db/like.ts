/** The pattern that finds exactly this text at any position, for `LIKE ? ESCAPE '!'`. */
export function containsPattern(text: string): string {
  return `%${text.replace(/[!%_]/g, '!$&')}%`;
}
