/** A merchant's choice of category for one product, add-on or kind of charge. It moves with the active version. */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { CountryPackVersionRow, TaxOverrideRow } from '../../db/rows/tax.ts';
import { insertRow, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, fieldsOf, isOneOf, parseJson, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { CHARGE_KINDS, ENTITY_TYPES, type LineKind, type TaxPack } from '../../rules/tax/pack.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { activePackForCountry } from './active-pack.ts';
import { audit } from './pack-store.ts';

/** The only field that can be overridden. */
const FIELD_NAME = 'tax_category_id';

interface OverrideTarget {
  entityType: LineKind;
  entityId: string | null;
  categoryId: string;
}

function requireOverride(id: string): TaxOverrideRow {
  return sql<TaxOverrideRow>('SELECT * FROM tax_overrides WHERE id = ?').get(id) ?? refuse(404, 'Override not found');
}

/** The override's version, if it is still the one that was last activated for its pack. */
function currentVersionOf(override: TaxOverrideRow): CountryPackVersionRow | undefined {
  return sql<CountryPackVersionRow>(
    'SELECT v.* FROM country_pack_versions v JOIN country_packs p ON p.active_version_id = v.id WHERE v.id = ?',
  ).get(override.pack_version_id);
}

function categoryOf(override: TaxOverrideRow): unknown {
  return fieldsOf(parseJson(override.value_json)).categoryId;
}

function assertEntityExists(entityType: LineKind, entityId: string | null): void {
  if (isOneOf(CHARGE_KINDS, entityType)) {
    if (entityId !== null) throw new Refusal(400, `entity_id must be empty for ${entityType} overrides`);
  } else if (entityId === null) {
    throw new Refusal(400, `entity_id is required for ${entityType} overrides`);
  } else if (entityType === 'product') {
    const product = sqlValue('SELECT 1 FROM products WHERE id = ? AND deleted_at IS NULL').get(entityId);
    if (!product) throw new Refusal(404, 'Product not found');
  } else if (!sqlValue('SELECT 1 FROM addons WHERE id = ?').get(entityId)) {
    throw new Refusal(404, 'Add-on not found');
  }
}

function validateOverrideTarget(
  versionId: string,
  entityType: unknown,
  id: unknown,
  categoryId: unknown,
): OverrideTarget {
  if (!isOneOf(ENTITY_TYPES, entityType)) {
    throw new Refusal(400, `entity_type must be one of: ${ENTITY_TYPES.join(', ')}`);
  }
  if (typeof categoryId !== 'string' || !categoryId) throw new Refusal(400, 'category_id is required');
  if (
    !sqlValue('SELECT 1 FROM tax_categories WHERE pack_version_id = ? AND category_id = ?').get(versionId, categoryId)
  ) {
    throw new Refusal(400, `Unknown category "${categoryId}" for the active pack version`);
  }
  const entityId = toText(id ?? '') || null;
  assertEntityExists(entityType, entityId);
  return { entityType, entityId, categoryId };
}

/** The table itself does not forbid two overrides of one target. */
function assertOverrideTargetAvailable(
  versionId: string,
  target: OverrideTarget,
  exceptId: string | null = null,
): void {
  const taken = sqlValue(
    `SELECT 1 FROM tax_overrides
     WHERE pack_version_id = ? AND entity_type = ? AND entity_id IS ? AND field_name = ? AND id IS NOT ?`,
  ).get(versionId, target.entityType, target.entityId, FIELD_NAME, exceptId);
  if (taken) throw new Refusal(409, 'An override already exists for this target');
}

function columnsOf({ entityType, entityId, categoryId }: OverrideTarget): Partial<TaxOverrideRow> {
  return {
    entity_type: entityType,
    entity_id: entityId,
    value_json: JSON.stringify({ categoryId }),
    updated_at: now(),
  };
}

export function createOverride(request: Fields, actorUserId: string | null): TaxOverrideRow {
  return withTxn(() => {
    const { version } = activePackForCountry(getStoredCountry());
    const target = validateOverrideTarget(version.id, request.entity_type, request.entity_id, request.category_id);
    assertOverrideTargetAvailable(version.id, target);
    const id = randomUUID();
    insertRow<TaxOverrideRow>('tax_overrides', {
      ...columnsOf(target),
      id,
      pack_version_id: version.id,
      field_name: FIELD_NAME,
      created_by_user_id: actorUserId,
      created_at: now(),
    });
    const { entityType, entityId, categoryId } = target;
    audit('create_override', actorUserId, version, { entityType, entityId, fieldName: FIELD_NAME, categoryId }, id);
    return requireOverride(id);
  });
}

/** A field that the request leaves out keeps its stored value. */
export function updateOverride(id: string, request: Fields, actorUserId: string | null): TaxOverrideRow {
  return withTxn(() => {
    const stored = requireOverride(id);
    const version = currentVersionOf(stored) ?? refuse(409, 'Override does not belong to an active pack version');
    const before = { entityType: stored.entity_type, entityId: stored.entity_id, categoryId: categoryOf(stored) };
    const after = validateOverrideTarget(
      version.id,
      request.entity_type ?? before.entityType,
      request.entity_id === undefined ? before.entityId : request.entity_id,
      request.category_id ?? before.categoryId,
    );
    assertOverrideTargetAvailable(version.id, after, id);
    updateRow<TaxOverrideRow>('tax_overrides', id, columnsOf(after));
    audit('update_override', actorUserId, version, { before, after }, id);
    return requireOverride(id);
  });
}

export function removeOverride(id: string, actorUserId: string | null): void {
  withTxn(() => {
    const stored = requireOverride(id);
    const version = currentVersionOf(stored) ?? refuse(404, 'Override not found');
    sql('DELETE FROM tax_overrides WHERE id = ?').run(id);
    const details = {
      entityType: stored.entity_type,
      entityId: stored.entity_id,
      fieldName: stored.field_name,
      removedValue: parseJson(stored.value_json) ?? null,
    };
    audit('reset_override', actorUserId, version, details, id);
  });
}

/** Gives each override whose category the pack lacks the default of its kind, and counts them by kind. */
export function resetUnknownOverrides(pack: TaxPack, versionId: string): Map<LineKind, number> {
  const counts = new Map<LineKind, number>();
  const overrides = sql<TaxOverrideRow>(
    'SELECT * FROM tax_overrides WHERE pack_version_id = ? AND field_name = ? ORDER BY rowid',
  ).all(versionId, FIELD_NAME);
  for (const override of overrides) {
    const kind = override.entity_type;
    const categoryId = categoryOf(override);
    if (!isOneOf(ENTITY_TYPES, kind) || pack.categories.some(({ id }) => id === categoryId)) continue;
    const value_json = JSON.stringify({ categoryId: pack.defaultCategories[kind] });
    updateRow<TaxOverrideRow>('tax_overrides', override.id, { value_json, updated_at: now() });
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  return counts;
}
