/** What the three imports share: reading the file, one transaction, and failed rows that never stop the others. */

import { withTxn } from '../../../db/connection.ts';
import { CsvImportError, type CsvRecord, parseCSV, toObjects } from '../../../rules/csv-reader.ts';
import type { Fields } from '../../../rules/fields.ts';
import { captureOperationFailure } from '../../diagnostics/capture.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { ImportRow, RowFailure } from './import-row.ts';

export type RowOutcome = 'created' | 'updated' | 'reactivated' | 'skipped';

const UNREADABLE_FILE_COUNTS = {
  created: 0,
  updated: 0,
  reactivated: 0,
  skipped: 0,
  failed: 1,
  groups_created: 0,
  addons_created: 0,
  groups_reactivated: 0,
  addons_reactivated: 0,
};

export function readMenuFile(csv: unknown): CsvRecord[] {
  if (typeof csv !== 'string' || !csv) rejectFile('No CSV data provided');
  try {
    const records = toObjects(parseCSV(csv));
    return records.length > 0 ? records : rejectFile('CSV has no data rows');
  } catch (error) {
    if (!(error instanceof CsvImportError)) throw error;
    return rejectFile(error.message, { errors: [error.message], ...UNREADABLE_FILE_COUNTS });
  }
}

function rejectFile(message: string, fields: Fields = {}): never {
  throw rejection('hb.backend.menu_csv.import.invalid_input', 400, message, fields);
}

/** Visits the rows in file order, and gives the failures of those that failed. */
export function visitRows(records: readonly CsvRecord[], visit: (row: ImportRow) => void): string[] {
  const errors: string[] = [];
  for (const [index, record] of records.entries()) {
    try {
      visit(new ImportRow(record, index + 2));
    } catch (error) {
      if (!(error instanceof RowFailure)) throw error;
      errors.push(error.message);
    }
  }
  return errors;
}

/** Any error other than a row's own failure undoes every row. */
export function importRows(records: readonly CsvRecord[], apply: (row: ImportRow) => RowOutcome) {
  const counts = { created: 0, updated: 0, reactivated: 0, skipped: 0 };
  const errors = withTxn(() =>
    visitRows(records, (row) => {
      const outcome = apply(row);
      counts[outcome] += 1;
    }),
  );
  if (errors.length > 0) {
    const changed_count = counts.created + counts.updated + counts.reactivated;
    captureOperationFailure({
      capture_point: 'hb.backend.menu_csv.import.row_rejections',
      outcome: changed_count > 0 ? 'partial' : 'not_applied',
      facts: { failed_count: errors.length, changed_count },
    });
  }
  return { ...counts, failed: errors.length, errors };
}
