/*
 * Examines an import document, by itself and against the live database, and returns the first
 * reason to refuse it. findImportObjection runs the checks from the document's basic shape to its
 * references to users; each gives a sentence or null, and none writes anything. The order counts:
 * the required tables are known to be arrays before later checks go through their rows. Stock is
 * compared with the live database only when the import replaces data.
 */
import type { Database } from 'better-sqlite3';
import { foreignKeysOf } from '../../db/schema/pragmas.ts';
import { sqlValue } from '../../db/sql.ts';
import { countTableRows } from '../../db/tables.ts';
import { type Fields, fieldsOf, isFiniteNumber, isList, isRecord, toText } from '../../rules/fields.ts';
import { readNumber, validateInventoryLedgerReplacement, validateInventoryLedgerRows } from '../ledger/checks.ts';
import { LEDGER_TABLE, readStockToReplace } from '../ledger/stored-ledger.ts';
import { type ImportRequest, isPresent, rowsOf } from './import-request.ts';
import { importableTables } from './import-tables.ts';

const REQUIRED_TABLES = ['settings', 'categories', 'products', 'users'];

/** The import writes the importing user's id into these columns. */
const REWRITTEN_LEDGER_COLUMNS = ['actor_user_id', 'imported_by_user_id'];

/** Why the document is refused before anything is written, or null. */
export function findImportObjection(db: Database, { tables, isReplacing }: ImportRequest): string | null {
  return (
    checkRequiredTables(tables) ??
    checkRecipeFigures(tables) ??
    checkLedger(tables) ??
    (isReplacing ? checkLedgerReplacement(db, tables) : null) ??
    checkUserReferences(db, tables)
  );
}

function checkRequiredTables(tables: Fields): string | null {
  // Looks at own properties only, so an inherited name does not pass for a table. A table that is
  // present but no array, such as products: {}, gets the second message.
  const missing = REQUIRED_TABLES.filter((table) => !Object.hasOwn(tables, table));
  if (missing.length > 0) return `Missing required tables: ${missing.join(', ')}`;
  const malformed = REQUIRED_TABLES.filter((table) => !isList(tables[table]));
  return malformed.length > 0 ? `Import tables must be arrays: ${malformed.join(', ')}` : null;
}

function checkRecipeFigures(tables: Fields): string | null {
  // The multiplier may be left out, but null is refused: 0.5 passes, while 0, -1 and null do not.
  // findIndex gives -1 when no row offends, so index 0 is a real hit.
  const variant = rowsOf(tables, 'product_variants')
    .map((row) => fieldsOf(row).recipe_multiplier)
    .findIndex((multiplier) => multiplier !== undefined && !(isFiniteNumber(multiplier) && multiplier > 0));
  if (variant >= 0) return `product_variants[${variant}].recipe_multiplier must be a positive finite number`;
  // More lenient than the multiplier: null and 0 are both accepted, and -0.01 is refused.
  const supply = rowsOf(tables, 'supplies')
    .map((row) => fieldsOf(row).unit_cost)
    .findIndex((cost) => isPresent(cost) && !(isFiniteNumber(cost) && cost >= 0));
  return supply >= 0 ? `supplies[${supply}].unit_cost must be a non-negative finite number or null` : null;
}

function checkLedger(tables: Fields): string | null {
  const products = rowsOf(tables, 'products');
  // Without products there is no stock to reconcile, so the movements are not examined here.
  if (products.length === 0) return null;
  const movements = tables[LEDGER_TABLE];
  if (!isList(movements)) {
    // A document from before the ledger existed is accepted if it has no stock.
    const hasNoStock = products.every((row) => isRecord(row) && readNumber(row.stock_quantity ?? 0) === 0);
    // Only a table that is absent altogether is excused. With movements given as null, the
    // document is refused even when every stock is 0.
    if (movements === undefined && hasNoStock) return null;
    return 'Product imports must include inventory movement history so stock changes remain auditable';
  }
  const variants = rowsOf(tables, 'product_variants');
  // An add-on without a stock figure counts as 0. The row is spread last, so its own figure wins:
  // {id: 4} gets stock 0, while {id: 4, stock_quantity: 3} keeps 3. A row that is no record is
  // passed on unchanged for the validation to judge.
  const addons = rowsOf(tables, 'addons').map((row) => (isRecord(row) ? { stock_quantity: 0, ...row } : row));
  const problem = validateInventoryLedgerRows({ products, movements, variants, addons });
  // Which rule was broken is not passed on; every ledger problem gives this one sentence.
  return problem ? 'Product stock must match the latest inventory movement history' : null;
}

function checkLedgerReplacement(db: Database, tables: Fields): string | null {
  // A single live movement is enough to refuse a document that brings a ledger, even an empty one.
  // A document without a ledger goes on to the comparison of stock below.
  if (isList(tables[LEDGER_TABLE]) && countTableRows(db, LEDGER_TABLE) > 0) {
    return 'Overwrite imports cannot replace existing inventory movement history';
  }
  const replacement = { products: rowsOf(tables, 'products'), movements: rowsOf(tables, LEDGER_TABLE) };
  return validateInventoryLedgerReplacement(readStockToReplace(db, Object.hasOwn(tables, LEDGER_TABLE)), replacement);
}

function checkUserReferences(db: Database, tables: Fields): string | null {
  const documentIds = rowsOf(tables, 'users').map((user) => fieldsOf(user).id);
  const liveIds = sqlValue<string>('SELECT id FROM users', db).all();
  // A user counts as known when either the document or this install has the id. Ids are compared
  // as text, so 5 and "5" are the same user.
  const known = new Set([...liveIds, ...documentIds].filter(isPresent).map(toText));
  // An id that is absent or empty refers to nobody and is therefore not unknown.
  const isUnknown = (id: unknown) => isPresent(id) && id !== '' && !known.has(toText(id));

  const inRows = importableTables(db, tables).some((table) => {
    const columns = userColumnsOf(db, table);
    return rowsOf(tables, table).some((row) => columns.some((column) => isUnknown(fieldsOf(row)[column])));
  });
  // This setting holds a user's id as a plain value, with no foreign key by which userColumnsOf
  // could find it, so it is tested by its key.
  const inSettings = rowsOf(tables, 'settings')
    .map(fieldsOf)
    .some(({ key, value }) => key === 'whatsapp_activated_by_user_id' && isUnknown(value));
  if (!inRows && !inSettings) return null;
  return 'Import contains rows linked to user accounts that are not present in this export or this install. Set up matching staff accounts first.';
}

function userColumnsOf(db: Database, table: string): string[] {
  if (table === 'users') return [];
  // The columns come from the database's own foreign keys, so a new reference to users is covered
  // without a change here. The rewritten ledger columns are exempt because the document's ids in
  // them do not survive the import.
  return foreignKeysOf(db, table)
    .filter((key) => key.table === 'users' && !(table === LEDGER_TABLE && REWRITTEN_LEDGER_COLUMNS.includes(key.from)))
    .map(({ from }) => from);
}
