import { withTxn } from '../../../db/connection.ts';
import type { CategoryRow } from '../../../db/rows/catalog.ts';
import { generateShortId } from '../../../db/short-ids.ts';
import { insertRow, updateRow } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { CATEGORY_VALIDATION_CODES } from '../../../rules/diagnostics/fact-values.ts';
import { type Fields, trimmedText, whenSent } from '../../../rules/fields.ts';
import { rejection } from '../../diagnostics/rejection.ts';
import { CATEGORY_LINKS, loadAddonGroupLinks, replaceAddonGroupLinks, validateAddonGroupIds } from '../addon-links.ts';
import { normalizeNullableString, slugForName } from '../field-rules.ts';
import { requireLiveCategory } from '../lookups.ts';
import { serializeCategory } from './reads.ts';
import { validateParentCategory } from './tree.ts';

type CategoryColumns = Omit<CategoryRow, 'sort_order'> & { sort_order: number | string | null };

export function createCategory(body: Fields) {
  const naming = readNaming(body.name);
  const parent_id = validateParentCategory(body.parent_id);
  const groupIds = readAddonGroupIds(body.addon_group_ids) ?? [];
  const id = generateShortId('categories');
  withTxn(() => {
    const timestamp = now();
    insertRow<CategoryColumns>('categories', {
      ...naming,
      ...readLooks(body),
      id,
      parent_id,
      sort_order: sortOrderColumn(body.sort_order || 0),
      is_active: body.is_active === false ? 0 : 1,
      created_at: timestamp,
      updated_at: timestamp,
    });
    replaceAddonGroupLinks(CATEGORY_LINKS, id, groupIds);
  });
  return serializeCategory(requireLiveCategory(id), groupIds);
}

export function updateCategory(id: string, body: Fields) {
  requireLiveCategory(id);
  const naming = whenSent(body.name, readNaming);
  const parent_id = whenSent(body.parent_id, (sent) => validateParentCategory(sent, id));
  const groupIds = readAddonGroupIds(body.addon_group_ids, id);
  withTxn(() => {
    updateRow<CategoryColumns>('categories', id, {
      ...naming,
      ...readLooks(body),
      parent_id,
      sort_order: whenSent(body.sort_order, sortOrderColumn),
      is_active: whenSent(body.is_active, (sent) => (sent ? 1 : 0)),
      updated_at: now(),
    });
    if (groupIds) replaceAddonGroupLinks(CATEGORY_LINKS, id, groupIds);
  });
  return serializeCategory(requireLiveCategory(id), loadAddonGroupLinks(CATEGORY_LINKS, [id]).get(id));
}

function reject(validation_code: (typeof CATEGORY_VALIDATION_CODES)[number], message: string): never {
  throw rejection('hb.backend.category.save.validation', 400, message, {}, { facts: { validation_code } });
}

function readNaming(sent: unknown) {
  const name = trimmedText(sent) || reject('name_required', 'Name is required');
  return { name, slug: slugForName(name) };
}

function readAddonGroupIds(sent: unknown, categoryId?: string): string[] | undefined {
  return validateAddonGroupIds(CATEGORY_LINKS, sent, categoryId, (message) =>
    reject('addon_group_ids_invalid', message),
  );
}

function readLooks({ description, color, icon }: Fields) {
  return {
    description: whenSent(description, normalizeNullableString),
    color: whenSent(color, normalizeNullableString),
    icon: whenSent(icon, normalizeNullableString),
  };
}

/** The value is not validated. One that the column cannot hold is stored as JSON text. */
function sortOrderColumn(sent: unknown): number | string | null {
  return sent === null || typeof sent === 'number' || typeof sent === 'string' ? sent : JSON.stringify(sent);
}
