import type { Database } from 'better-sqlite3';

/**
 * One entry of the schema's history. A step runs with foreign keys off, inside the transaction that stamps its
 * version, and only on the connection it is given: the same steps build the reference schema in memory.
 * It must also pass on a database that already has what it adds.
 */
export interface Migration {
  readonly version: number;
  readonly name: string;
  readonly up: (db: Database) => void;
}
