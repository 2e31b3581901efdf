/*
 * Connects the add-on group endpoints to the catalog functions that do the work. A request passes
 * a rate limit and then a permission check, after which its handler takes ids, body and user from
 * the request and wraps the result under a named key. Add-ons are addressed through their group,
 * so those handlers pass on the group id as well.
 */
import { createAddon, deleteAddon, updateAddon } from '../../shop/catalog/addons/addons.ts';
import {
  createAddonGroup,
  deleteAddonGroup,
  getAddonGroup,
  listAddonGroups,
  updateAddonGroup,
} from '../../shop/catalog/addons/groups.ts';
import { created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, param, userIdOf } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { router } from '../http/router.ts';
import { wantsInactive } from './products.ts';

const addonGroupReadRateLimit = requestLimit({ limit: 120 });
const addonGroupWriteRateLimit = requestLimit({ limit: 60 });
/**
 * `as const` keeps this a tuple, so the spread into a route still has a known guard at each
 * position. The limiter is listed ahead of the permission check.
 */
const read = [addonGroupReadRateLimit, requirePermission('catalog.view')] as const;
const write = [addonGroupWriteRateLimit, requirePermission('catalog.manage')] as const;

export const addonGroupRoutes = router([
  ['GET', '/', ...read, (req) => ({ addon_groups: listAddonGroups(wantsInactive(req, 'include_inactive')) })],
  ['GET', '/:id', ...read, (req) => ({ addon_group: getAddonGroup(idOf(req)) })],
  ['POST', '/', ...write, (req) => created({ addon_group: createAddonGroup(bodyOf(req), userIdOf(req)) })],
  ['PUT', '/:id', ...write, putGroup],
  ['DELETE', '/:id', ...write, removeGroup],
  ['POST', '/:groupId/addons', ...write, postAddon],
  ['PUT', '/:groupId/addons/:addonId', ...write, putAddon],
  ['DELETE', '/:groupId/addons/:addonId', ...write, removeAddon],
]);

function putGroup(req: ApiRequest) {
  return { addon_group: updateAddonGroup(idOf(req), bodyOf(req), userIdOf(req)) };
}

function removeGroup(req: ApiRequest) {
  deleteAddonGroup(idOf(req));
  return { message: 'Addon group deleted' };
}

function postAddon(req: ApiRequest) {
  // These paths call the id `groupId`, so it is read with `param`; `idOf` serves the `/:id`
  // routes.
  return created({ addon: createAddon(param(req, 'groupId'), bodyOf(req), userIdOf(req)) });
}

function putAddon(req: ApiRequest) {
  return { addon: updateAddon(param(req, 'groupId'), param(req, 'addonId'), bodyOf(req), userIdOf(req)) };
}

function removeAddon(req: ApiRequest) {
  deleteAddon(param(req, 'groupId'), param(req, 'addonId'));
  return { message: 'Addon deleted' };
}
