const EXPORT_FILE_SUFFIX = '.harbrin-template.json';
const MAX_SLUG_LENGTH = 60;
export const MAX_FILE_NAME_LENGTH = 255;

export function exportFileName(templateName: string): string {
  const slug = templateName
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH);
  return `${slug || 'template'}${EXPORT_FILE_SUFFIX}`;
}

/** The last part of a path that a client sent, cleaned for display. It is kept as information and never opened. */
export function sanitizeClientFileName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const name = value
    .slice(Math.max(value.lastIndexOf('/'), value.lastIndexOf('\\')) + 1)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is removed
    .replace(/[\u0000-\u001f\u007f"<>|:*?]/g, '')
    .trim();
  return ['', '.', '..'].includes(name) ? undefined : name.slice(0, MAX_FILE_NAME_LENGTH);
}
