/** By whole segments: "/api/settings-extra" does not lie under "/api/settings". */
export function isUnder(path: string, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => path === prefix || path.startsWith(`${prefix}/`));
}
