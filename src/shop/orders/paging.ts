/** Order lists are paged by key, and read one row beyond the page to learn whether more follow. */

/** The first value of each query parameter. */
export type ListQuery = Readonly<Record<string, string | undefined>>;

/** Reads the number at the start of the text, so "2.5" and "2x" are 2. Without a positive one, gives `fallback`. */
export function readLeadingPageSize(text: string | undefined, fallback: number, max: number): number {
  const size = Number.parseInt(text ?? '', 10);
  return size > 0 ? Math.min(size, max) : fallback;
}

/** `boundary` is the page's last row when another page follows. */
export function splitPage<Row>(rows: readonly Row[], size: number): { page: Row[]; boundary: Row | undefined } {
  return { page: rows.slice(0, size), boundary: rows.length > size ? rows[size - 1] : undefined };
}
