import type { Database } from 'better-sqlite3';

/** SQLite's own LIKE ignores the case of ASCII letters only, and cannot ignore the punctuation in a phone number. */
export function registerOrderSearchFunctions(db: Database): void {
  try {
    db.function('orders_search_contains', { deterministic: true }, (value: unknown, query: unknown) =>
      BigInt(typeof value === 'string' && value.toLowerCase().includes(String(query).toLowerCase())),
    );
    db.function('orders_search_digits_contains', { deterministic: true }, (value: unknown, digits: unknown) =>
      BigInt(typeof value === 'string' && value.replace(/\D/g, '').includes(String(digits))),
    );
  } catch {
    // The connection is closed, or already has them and is using them.
  }
}
