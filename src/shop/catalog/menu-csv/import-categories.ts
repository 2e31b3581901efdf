import { randomUUID } from 'node:crypto';
import type { CategoryRow } from '../../../db/rows/catalog.ts';
import { insertRow, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { slugForName } from '../field-rules.ts';
import { importRows, readMenuFile } from './import-frame.ts';

/** Creates the categories whose exact name no live one has. It never changes a stored one. */
export function importCategories(csv: unknown) {
  const records = readMenuFile(csv);
  const names = new Set(sqlValue<string>('SELECT name FROM categories WHERE deleted_at IS NULL').all());
  const timestamp = now();

  return importRows(records, (row) => {
    const name = row.text('name') || row.fail('missing name');
    row.subject = name;
    const sort_order = row.number('sort_order', { whenEmpty: 0, whole: true });
    if (names.has(name)) return 'skipped';

    insertRow<CategoryRow>('categories', {
      id: randomUUID(),
      name,
      slug: slugForName(name),
      description: row.text('description') || null,
      color: row.text('color') || null,
      icon: row.text('icon') || null,
      sort_order,
      is_active: 1,
      created_at: timestamp,
      updated_at: timestamp,
    });
    names.add(name);
    return 'created';
  });
}
