import { sqlValue } from './sql.ts';

const SHORT_ID_CHARS = 'abcdefghijklmnopqrstuvwxyz0123456789';
const MAX_ATTEMPTS = 20;

/** An id that the table does not hold yet. It is short, not secret. The table's name comes from code only. */
export function generateShortId(table: string, length = 6): string {
  const taken = sqlValue<1>(`SELECT 1 FROM ${table} WHERE id = ?`);
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const id = Array.from({ length }, randomCharacter).join('');
    if (!taken.get(id)) return id;
  }
  throw new Error(`generateShortId: could not find unique id for ${table} after ${MAX_ATTEMPTS} attempts`);
}

function randomCharacter(): string {
  return SHORT_ID_CHARS.charAt(Math.floor(Math.random() * SHORT_ID_CHARS.length));
}
