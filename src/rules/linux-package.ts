/**
 * Collects the assignments of an os-release text, then looks up ID and every word of ID_LIKE in
 * two family lists. The Debian list is asked first, and a text that matches neither list gets the
 * generic answer.
 */
const DEBIAN_FAMILY = ['debian', 'ubuntu'];
const RPM_FAMILY = ['rhel', 'fedora', 'suse'];

/** The package format of the distribution that the text of an os-release file describes. */
export function linuxPackageFromOsRelease(contents: string): 'deb' | 'rpm' | 'linux_package' {
  const values = new Map<string, string>();
  for (const line of contents.split('\n')) {
    const [, name, value = ''] = /^([A-Za-z_]\w*)=(.*)$/.exec(line.trim()) ?? [];
    // A repeated name keeps its last value.
    if (name) values.set(name.toLowerCase(), value.trim().replace(/^"(.*)"$/, '$1'));
  }
  const named = [values.get('id') ?? '', ...(values.get('id_like') ?? '').split(/\s+/)];
  const families = named.map((family) => family.trim().toLowerCase());
  if (families.some((family) => DEBIAN_FAMILY.includes(family))) return 'deb';
  return families.some((family) => RPM_FAMILY.includes(family)) ? 'rpm' : 'linux_package';
}
