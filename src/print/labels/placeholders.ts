export type PlaceholderValues = Readonly<Record<string, string | number>>;

/**
 * Fills "{name}" placeholders by name, since translations move them freely. Values go in literally and are not
 * scanned again; a placeholder without a value stays as written.
 */
export function fillPlaceholders(text: string, values: PlaceholderValues): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  );
}
