import {
  createSupplier,
  getSupplier,
  listSuppliers,
  readSupplierSearch,
  softDeleteSupplier,
  updateSupplier,
} from '../../shop/stock/suppliers.ts';
import { created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf } from '../http/request.ts';
import { router } from '../http/router.ts';

const view = requirePermission('purchasing.view');
const manage = requirePermission('purchasing.manage');

export const supplierRoutes = router([
  ['GET', '/', view, (req) => ({ suppliers: listSuppliers(readSupplierSearch(req.query.search)) })],
  ['POST', '/', manage, (req) => created({ supplier: createSupplier(bodyOf(req)) })],
  ['GET', '/:id', view, (req) => ({ supplier: getSupplier(idOf(req)) })],
  ['PUT', '/:id', manage, (req) => ({ supplier: updateSupplier(idOf(req), bodyOf(req)) })],
  ['DELETE', '/:id', manage, deleteSupplier],
]);

function deleteSupplier(req: ApiRequest) {
  softDeleteSupplier(idOf(req));
  return { success: true };
}
