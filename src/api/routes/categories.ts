/*
 * Serves the menu categories: reads need `catalog.view`, while writes pass a limiter and need
 * `catalog.manage`. Handlers turn query text into typed options before they call the catalog
 * functions.
 */
import { isOneOf } from '../../rules/fields.ts';
import { deleteCategory } from '../../shop/catalog/categories/deletion.ts';
import { getCategory, listCategories } from '../../shop/catalog/categories/reads.ts';
import { createCategory, updateCategory } from '../../shop/catalog/categories/writes.ts';
import { created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, queryText } from '../http/request.ts';
import { requestLimit } from '../http/request-limit.ts';
import { router } from '../http/router.ts';

const categoryWriteRateLimit = requestLimit({ limit: 60 });
const view = requirePermission('catalog.view');
const write = [categoryWriteRateLimit, requirePermission('catalog.manage')] as const;

export const categoryRoutes = router([
  ['GET', '/', view, getCategories],
  ['GET', '/:id', view, (req) => ({ category: getCategory(idOf(req)) })],
  ['POST', '/', ...write, (req) => created({ category: createCategory(bodyOf(req)) })],
  ['PUT', '/:id', ...write, (req) => ({ category: updateCategory(idOf(req), bodyOf(req)) })],
  ['DELETE', '/:id', ...write, removeCategory],
]);

function getCategories(req: ApiRequest) {
  // The two flags differ in what they accept: `active=1` and `active=true` both switch the filter
  // on, but `root=1` does not, as only `root=true` counts. A missing flag means false.
  const filter = {
    activeOnly: isOneOf(['true', '1'], queryText(req, 'active')),
    topLevelOnly: queryText(req, 'root') === 'true',
    parentId: queryText(req, 'parent_id'),
  };
  return { categories: listCategories(filter) };
}

function removeCategory(req: ApiRequest) {
  // The caller's choice of what happens on deletion comes from the query string, not from a body.
  // The message is returned only if `deleteCategory` does not throw.
  deleteCategory(idOf(req), { action: queryText(req, 'action'), reassignTo: queryText(req, 'reassign_to') });
  return { message: 'Category deleted' };
}
