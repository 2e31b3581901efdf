/** The ids of a manual pack's categories come from their labels, so they may differ from one version to the next. */
import type { CountryPackVersionRow } from '../../db/rows/tax.ts';
import { definitionOf } from './active-pack.ts';
import { replaceUnknownCategories } from './catalog-defaults.ts';
import { resetUnknownOverrides } from './overrides.ts';
import { audit } from './pack-store.ts';

/** Leaves no product, add-on or override on a category that the version lacks, so that everything can still be sold. */
export function remapCategories(version: CountryPackVersionRow, actorUserId: string | null) {
  const pack = definitionOf(version);
  const moved = Object.entries(replaceUnknownCategories(pack)).map(([entity, count]) => ({ entity, count }));
  const reset = [...resetUnknownOverrides(pack, version.id)].map(([type, count]) => ({
    entity: `${type}_override`,
    count,
  }));
  const remapped = [...moved, ...reset].filter(({ count }) => count > 0);
  if (remapped.length > 0) audit('remap_categories', actorUserId, version, { remapped });
  return remapped;
}
