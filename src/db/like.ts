/** The pattern that finds this very text anywhere, for `LIKE ? ESCAPE '!'`. */
export function containsPattern(text: string): string {
  return `%${text.replace(/[!%_]/g, '!$&')}%`;
}
