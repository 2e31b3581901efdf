/** Which order lines a member of staff may see. Every kitchen endpoint reads this each time, never from the token. */
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { hasRole, ROLE_ACCESS, type Role } from '../../rules/access/roles.ts';
import { isList, parseJson, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { findAccount, parseCategoryIds } from '../identity/accounts.ts';
import { getUserKdsStationIds } from '../identity/station-assignments.ts';

interface KdsStationRoutingScope {
  /** What each of the viewer's stations shows at the tables it serves; null means every line. */
  categoryIdsByStation: Map<string, string[] | null>;
  /** The categories that the viewer sees of orders without a table station. */
  tablelessCategoryIds: string[];
  hasUnrestrictedStation: boolean;
}

export interface KitchenViewer {
  userId: string;
  name: string;
  role: Role;
  /** Empty means every category. */
  categoryIds: string[];
  /** Empty means that the viewer is tied to no station. */
  stationIds: string[];
  /** Whether customers, prices and printers are withheld from the viewer. */
  restricted: boolean;
}

export interface KitchenScope extends KitchenViewer {
  routing: KdsStationRoutingScope;
}

export const NO_ACTIVE_STATION = 'No active kitchen station is assigned to this user';
export const STATIONS_UNREADABLE = 'Could not load station permissions';

/** Why a user may not see the kitchen, in the order of the checks. Unreadable data never removes a restriction. */
export type ViewerFault = 'user_inactive' | 'stations_unreadable' | 'station_unassigned';

const VIEWER_REFUSALS: Record<ViewerFault, [message: string, displayCode?: string]> = {
  user_inactive: ['User account is not active', 'user_inactive'],
  stations_unreadable: ['User account is not active'],
  station_unassigned: [NO_ACTIVE_STATION, 'station_unassigned'],
};

/** For the sign-in endpoints, each of which has its own message for a fault. */
export function resolveKitchenViewer(userId: string): KitchenViewer | ViewerFault {
  const user = findAccount(userId);
  if (user?.is_active !== 1) return 'user_inactive';
  const { name, role } = user;
  const categoryIds = categoryIdsForRole(role, user.category_ids);

  const stationIds = getUserKdsStationIds(userId);
  const isAssigned = hasUserKdsStationAssignments(userId);
  if (stationIds === null || isAssigned === null) return 'stations_unreadable';
  if (isAssigned && stationIds.length === 0) return 'station_unassigned';

  const restricted = role === 'chef' || categoryIds.length > 0 || stationIds.length > 0;
  return { userId, name, role, categoryIds, stationIds, restricted };
}

/** Owners and managers see every category, whatever their row says. */
function categoryIdsForRole(role: Role, stored: string | null): string[] {
  return hasRole(role, ROLE_ACCESS.ownerManager) ? [] : parseCategoryIds(stored);
}

export function requireKitchenViewer(userId: string): KitchenViewer {
  const viewer = resolveKitchenViewer(userId);
  if (typeof viewer !== 'string') return viewer;
  const [message, displayCode] = VIEWER_REFUSALS[viewer];
  throw new Refusal(403, message, {}, { displayCode });
}

export function requireKitchenScope(userId: string): KitchenScope {
  return findScope(requireKitchenViewer(userId)) ?? refuse(403, STATIONS_UNREADABLE);
}

/** Null when the routing of one of the viewer's stations cannot be read. */
export function findScope(viewer: KitchenViewer): KitchenScope | null {
  const routing = getKdsStationRoutingScope(viewer.stationIds, viewer.categoryIds);
  return routing && { ...viewer, routing };
}

/** For endpoints that do not refuse unreadable routing. The scope then contains no lines. */
export function scopeOrNoStation(viewer: KitchenViewer): KitchenScope {
  return findScope(viewer) ?? { ...viewer, routing: routingOf(new Map()) };
}

/** The viewer as if they worked at this station alone. What is withheld from them stays as it was. */
export function scopeAtStation(viewer: KitchenViewer, stationId: string, routed: readonly string[]): KitchenScope {
  const routing = routingOf(new Map([[stationId, shownCategories(routed, viewer.categoryIds)]]));
  return { ...viewer, stationIds: [stationId], routing };
}

/** `orderStationId` is the station of the order's table; null without a table or a station. */
export function isLineInScope(scope: KitchenScope, orderStationId: string | null, categoryId: string | null): boolean {
  return isCategoryAllowed(scope, categoryId) && isKdsStationItemAllowed(scope, orderStationId, categoryId);
}

export function isCategoryAllowed({ categoryIds }: KitchenScope, categoryId: string | null): boolean {
  return categoryIds.length === 0 || isAmong(categoryIds, categoryId);
}

export function isKdsStationItemAllowed(
  { stationIds, routing }: KitchenScope,
  orderStationId: string | null,
  categoryId: string | null,
): boolean {
  if (stationIds.length === 0) return true;
  if (!orderStationId) return routing.hasUnrestrictedStation || isAmong(routing.tablelessCategoryIds, categoryId);
  const shown = routing.categoryIdsByStation.get(orderStationId);
  return shown === null || (shown !== undefined && isAmong(shown, categoryId));
}

function isAmong(categoryIds: readonly string[], categoryId: string | null): boolean {
  return categoryId !== null && categoryIds.includes(categoryId);
}

/** Stays true when all of the user's stations have been deactivated, so that this shuts the user out. */
function hasUserKdsStationAssignments(userId: string): boolean | null {
  try {
    const assigned = sqlValue<0 | 1>(
      `SELECT station_assignments_configured IS 1 OR EXISTS (SELECT 1 FROM station_users WHERE user_id = users.id)
       FROM users WHERE id = ?`,
    ).get(userId);
    return assigned === undefined ? null : assigned === 1;
  } catch {
    return null;
  }
}

/** Null when a station's category list is malformed or cannot be read. */
function getKdsStationRoutingScope(
  stationIds: readonly string[],
  userCategoryIds: readonly string[],
): KdsStationRoutingScope | null {
  const stored = readStationCategories(stationIds);
  if (!stored) return null;
  const categoryIdsByStation = new Map<string, string[] | null>();
  for (const stationId of stationIds) {
    const configured = parseJson(stored.get(stationId) || '[]');
    if (!isList(configured)) return null;
    categoryIdsByStation.set(stationId, shownCategories(configured, userCategoryIds));
  }
  return routingOf(categoryIdsByStation);
}

/** The categories that these stations show of orders without a table station. Null when that cannot be read. */
export function getKdsStationRoutingCategoryIds(
  stationIds: readonly string[],
  userCategoryIds: readonly string[],
): string[] | null {
  return getKdsStationRoutingScope(stationIds, userCategoryIds)?.tablelessCategoryIds ?? null;
}

function routingOf(categoryIdsByStation: Map<string, string[] | null>): KdsStationRoutingScope {
  const lists = [...categoryIdsByStation.values()];
  return {
    categoryIdsByStation,
    tablelessCategoryIds: [...new Set(lists.flatMap((list) => list ?? []))],
    hasUnrestrictedStation: lists.includes(null),
  };
}

function shownCategories(configured: readonly unknown[], userCategoryIds: readonly string[]): string[] | null {
  const routed = configured.filter((id) => id !== null).map(toText);
  if (userCategoryIds.length === 0) return routed.length > 0 ? routed : null;
  return routed.length > 0 ? routed.filter((id) => userCategoryIds.includes(id)) : [...userCategoryIds];
}

/** The stored text of each active station. */
function readStationCategories(stationIds: readonly string[]): Map<string, string | null> | null {
  if (stationIds.length === 0) return new Map();
  try {
    const stations = sql<{ id: string; category_ids: string | null }>(
      `SELECT id, category_ids FROM kitchen_stations WHERE id IN ${JSON_LIST} AND is_active = 1`,
    ).all(JSON.stringify(stationIds));
    return new Map(stations.map(({ id, category_ids }) => [id, category_ids]));
  } catch {
    return null;
  }
}
